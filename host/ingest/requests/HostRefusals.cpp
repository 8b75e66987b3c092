/*
 * Marks pending requests as refused and leaves the reply for the agent in each row.
 * refuseProviderRequest does so for one request and with a reason, cancelProviderRequests for all
 * that a session's run still has pending. Both build a reply before they touch its row, so a
 * failure there leaves that request pending.
 */
#include "host/ingest/requests/HostRefusals.h"

#include "database/Store.h"
#include "host/provider/AgentProtocol.h"
#include "host/provider/AgentRequests.h"

namespace korvo::host {
namespace {

// The row gets a new place: refusals are sent in the order of their rows.
constexpr Sql refuse =
    "UPDATE provider_requests SET rowid=(SELECT MAX(rowid)+1 FROM provider_requests),state='refused',decision=? WHERE "
    "session=? AND incarnation=? AND id=? AND state='pending'";

// SQLite fails to prepare this when the named index can't serve the query.
constexpr Sql selectPending = "SELECT id FROM provider_requests INDEXED BY tool_denials WHERE session=? AND "
                              "incarnation=? AND state='pending' ORDER BY rowid";

} // namespace

Outcome refuseProviderRequest(Store& store, const core::SessionTarget& session, std::string_view project,
                              const ProviderRecord& request, std::string_view reason)
{
    const std::string_view id = request.requestId.value_or("");
    std::string reply;
    if (!isFollowupQuestion(request)) {
        Arena arena;
        const json::Value payload = TRY(json::parse(request.data.text, arena));
        reply = TRY(protocolOf(request.provider).reply(project, id, {.text = reason, .payload = payload}));
    }
    // It's no error when the request isn't pending: the UPDATE then matches no row.
    TRY(store.execute(refuse, reply, session.session.text(), session.incarnation.text(), id));
    return {};
}

Result<std::vector<std::string>> cancelProviderRequests(Store& store, const core::SessionTarget& session,
                                                        const AgentProtocol& agent)
{
    const std::string id = session.session.text();
    const std::string incarnation = session.incarnation.text();
    std::vector<std::string> requests;
    {
        // The ids are gathered first, and the statement ends with this block, as each update
        // changes the state and rowid that it selects and sorts by.
        auto pending = TRY(store.prepare(selectPending, id, incarnation));
        while (TRY(pending.step()))
            requests.emplace_back(pending.columnText(0));
    }
    for (const std::string& request : requests)
        TRY(store.execute(refuse, TRY(agent.reply("", request, {.cancel = true})), id, incarnation, request));
    return requests;
}

} // namespace korvo::host
