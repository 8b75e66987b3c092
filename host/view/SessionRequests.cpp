/*
 * Collects the requests that one run of a session still waits on and settles what a person may do
 * with them. The reader fills the fields row by row, and confirmLabel later judges from those
 * fields alone. A request whose input ReadableInputs turns down stays in the list, with its input
 * replaced.
 */
#include "host/view/SessionRequests.h"

#include "database/Store.h"
#include "host/ingest/requests/ReadableInputs.h"
#include "host/ingest/requests/RequestRecords.h"

namespace korvo::host {
namespace {

// The index holds the states, so that long inputs of settled requests aren't walked through.
constexpr Sql selectWaiting =
    "SELECT r.id,r.kind,r.input,r.state,r.risk,r.risk_action,r.approvable,COALESCE(g.risk_reason,'') FROM "
    "provider_requests r INDEXED BY tool_denials LEFT JOIN grant_reviews g ON g.session=r.session AND "
    "g.incarnation=r.incarnation AND g.request=r.id WHERE r.session=? AND r.incarnation=? AND r.state IN "
    "('pending','uncertain') ORDER BY r.rowid LIMIT 16";

} // namespace

std::string_view WaitingRequest::confirmLabel() const
{
    // A pending, approvable request with risk "destructive" and action "delete" gives "delete", or
    // "approve" without an action. The result may point into riskAction, so it mustn't outlive the
    // request.
    if (!isApprovable || state != "pending" || risk != "destructive")
        return {};
    return riskAction.empty() ? "approve" : std::string_view(riskAction);
}

Result<std::vector<WaitingRequest>> readWaitingRequests(Store& store, std::string_view session,
                                                        std::string_view incarnation)
{
    std::vector<WaitingRequest> requests;
    ReadableInputs inputs;
    auto row = TRY(store.prepare(selectWaiting, session, incarnation));
    while (TRY(row.step())) {
        WaitingRequest& request = requests.emplace_back();
        request.id = row.columnText(0);
        request.kind = row.columnText(1);
        request.state = row.columnText(3);
        request.risk = row.columnText(4);
        request.riskAction = row.columnText(5);
        if (request.kind == "approval")
            request.riskReason = row.columnText(7).empty() ? unknownRiskReason : row.columnText(7);

        const std::string_view input = row.columnText(2);
        request.isReadable = TRY(inputs.take(input));
        request.input = request.isReadable ? input : "{}";
        // The store's flag doesn't suffice: a 1 beside unreadable input still gives false, and so
        // no label to confirm with.
        request.isApprovable = request.isReadable && row.columnInteger(6) != 0;
    }
    return requests;
}

} // namespace korvo::host
