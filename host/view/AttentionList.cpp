#include "host/view/AttentionList.h"

#include "host/request/HostRequest.h"
#include "host/request/HostSettings.h"
#include "host/request/OwnerConfirmations.h"
#include "host/request/Requester.h"
#include "host/session/Access.h"
#include "host/view/AttentionItems.h"
#include "host/view/OverviewRevision.h"
#include "host/view/OwnerConfirmationRequests.h"
#include "host/view/ReplyList.h"

namespace korvo::host {

Result<Answer> listAttention(Call& call, const AttentionSources& sources)
{
    const HostRequest& request = call.request;
    const std::int64_t revision = TRY(readOverviewRevision(sources.store));
    const std::uint64_t held = request.overviewRevision.value_or(0); // 0: none yet
    if (held != 0 && held != static_cast<std::uint64_t>(revision))
        return Error::OverviewChanged;
    if (request.after > std::uint64_t{std::numeric_limits<std::int64_t>::max()})
        return Error::InvalidCursor;
    const std::vector<std::int64_t> open =
        TRY(findOpenAttention(sources.store, static_cast<std::int64_t>(request.after)));
    AttentionItems items(sources.store, sources.host);
    ReplyList attention(call.arena);
    const auto next = TRY(attention.fill(open, [&](std::int64_t id) { return items.read(id); }));

    Reply reply(call);
    reply.member("host", sources.host.text()).member("host_name", TRY(readComputerName(sources.store)));
    reply.member("attention", attention).member("after", request.after).member("total", open.size());
    if (next)
        reply.member("next_after", *next);
    reply.member("overview_revision", revision);
    if (!call.requester.agent)
        reply.member("login_revision", 0); // no account can be signed in yet
    const std::int64_t now = call.now.monotonic;
    if (sources.access.isOwner(call.requester) && !sources.confirmations.undecided(now).empty())
        writeOwnerConfirmations(reply.writer().key("owner_confirmations"), sources.confirmations, now);
    return reply.finish();
}

} // namespace korvo::host
