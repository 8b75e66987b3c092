/*
 * Answers with one page of open attention. The client's revision and cursor are checked before any
 * item is read; then the ids above the cursor are fetched, and `AttentionItems` reads them one by
 * one into the reply. Who asks decides the last members: an agent gets no login revision, and
 * confirmations go to the owner alone.
 */
#include "host/view/AttentionList.h"

#include "core/protocol/AttentionPages.h"
#include "core/protocol/HostRequest.h"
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
    // Ids are signed in the store. 9223372036854775808 would turn negative in the cast below and
    // start again at the first item.
    if (request.after > std::uint64_t{std::numeric_limits<std::int64_t>::max()})
        return Error::InvalidCursor;
    // These are the ids of all pages still to come, so `total` counts what is left above the
    // cursor.
    const std::vector<std::int64_t> open =
        TRY(findOpenAttention(sources.store, static_cast<std::int64_t>(request.after)));
    AttentionItems items(sources.store, sources.host);
    ReplyList attention(call.arena);
    const auto next = TRY(attention.fill(open, [&](std::int64_t id) { return items.read(id); }));

    const std::string host = sources.host.text();
    const std::string name = TRY(readComputerName(sources.store));
    AttentionOverview<ReplyList> page{.host = host,
                                      .hostName = name,
                                      .attention = std::move(attention),
                                      .after = request.after,
                                      .total = open.size(),
                                      .next = next,
                                      .revision = static_cast<std::uint64_t>(revision)};
    if (!call.requester.agent)
        page.loginRevision = 0; // no account can be signed in yet
    const std::int64_t now = call.now.monotonic;
    // With nothing undecided the member is left out instead of sent empty.
    if (sources.access.isOwner(call.requester) && !sources.confirmations.undecided(now).empty())
        page.confirmations = viewsOf(sources.confirmations, now);
    return Reply(call).members(page).finish();
}

} // namespace korvo::host
