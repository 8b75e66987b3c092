#include "host/ingest/TurnMoves.h"
#include "host/ingest/records/ProviderTools.h"
#include "host/ingest/records/RecordPass.h"
#include "host/ingest/requests/HostRefusals.h"
#include "host/provider/AgentProtocol.h"
#include "host/provider/AgentRequests.h"

// Nothing of a turn or a task stays open when it ends: before the record that ends it stand those that close its tools
// and requests.
namespace korvo::host {
namespace {

// That index has the state, so the inputs of all the requests that were settled aren't read.
constexpr Sql selectRequests =
    "SELECT id,kind,input,state,parent FROM provider_requests INDEXED BY tool_denials WHERE session=? AND "
    "incarnation=? AND state IN ('pending','uncertain') ORDER BY rowid LIMIT 16";

Outcome closeTool(RecordPass& pass, OpenTool& open)
{
    open.record.toolStatus = ToolStatus::Unknown;
    open.record.tokenUsage.reset(); // counted when the call came
    TRY(pass.output.add(open.record));
    return upsertProviderTool(pass, open.key, open.record);
}

Outcome closeTools(RecordPass& pass, bool sessionEnded)
{
    for (OpenTool& open : TRY(findOpenTools(pass, sessionEnded)))
        if (sessionEnded || open.record.origin != RecordOrigin::Background) // a background task outlives its turn
            TRY(closeTool(pass, open));
    return {};
}

struct OpenRequest {
    ProviderRecord request; // with the tool of the sub-agent that makes it
    bool isPending = false;
};

Result<std::vector<OpenRequest>> findOpenRequests(RecordPass& pass)
{
    std::vector<OpenRequest> requests;
    const std::string_view conversation = TRY(pass.arena.copy(pass.batch.runtime.conversation));
    auto rows = TRY(pass.store.prepare(selectRequests, pass.session, pass.incarnation));
    while (TRY(rows.step())) {
        const auto kind = valueNamed<ProviderRecordKind>(rows.columnText(1));
        if (!kind)
            return Error::CorruptStorage;
        requests.push_back({.request = {.provider = pass.batch.runtime.kind,
                                        .kind = *kind,
                                        .sessionId = conversation,
                                        .requestId = TRY(pass.arena.copy(rows.columnText(0))),
                                        .data = {TRY(pass.arena.copy(rows.columnText(2)))}},
                            .isPending = rows.columnText(3) == "pending"});
        if (const std::string_view parent = rows.columnText(4); !parent.empty())
            requests.back().request.parentToolId = TRY(pass.arena.copy(parent));
    }
    return requests;
}

bool wasClosed(RecordPass& pass, const ProviderRecord& request)
{
    return std::ranges::any_of(pass.output.records(), [&](const ProviderRecord& record) {
        return record.kind == ProviderRecordKind::ApprovalCancelled && record.requestId == request.requestId;
    });
}

enum class Ended : std::uint8_t { Task, Turn, Session };

// The person can still answer: a question that the next prompt answers, or a sub-agent that works in the background.
Result<bool> staysOpen(RecordPass& pass, const ProviderRecord& request, Ended ended)
{
    if (ended == Ended::Session)
        return false;
    if (!request.parentToolId)
        return ended == Ended::Task || isFollowupQuestion(request);
    return protocolOf(request.provider).hasTasks &&
           TRY(isTaskAtWork(pass.store, pass.target(), *request.parentToolId));
}

// Sub-agents may go on when the turn has ended, and would wait for an answer.
bool mustBeDeclined(const OpenRequest& open)
{
    return open.isPending && open.request.parentToolId;
}

Outcome closeRequests(RecordPass& pass, Ended ended)
{
    for (const OpenRequest& open : TRY(findOpenRequests(pass))) {
        const ProviderRecord& request = open.request;
        if (wasClosed(pass, request) || TRY(staysOpen(pass, request, ended)))
            continue;
        ProviderRecord closing{.provider = request.provider,
                               .kind = ProviderRecordKind::ApprovalCancelled,
                               .sessionId = request.sessionId,
                               .requestId = request.requestId,
                               .controlStatus = ControlStatus::Cancelled};
        if (ended == Ended::Turn && mustBeDeclined(open)) {
            constexpr Decline why = lateSubagentRequest;
            TRY(refuseProviderRequest(pass.store, pass.target(), pass.batch.runtime.project, request, why.text));
            closing.name = why.name;
            closing.text = why.text;
        }
        TRY(pass.output.add(closing));
    }
    return {};
}

} // namespace

// Of a sub-agent that was stopped, nobody says how its tools ended, nor that it needs no answer any more.
Result<Next> closeTask(RecordPass& pass, ProviderRecord& record)
{
    if (!isTask(record) || !record.toolStatus || !isFinal(*record.toolStatus))
        return Next::Continue;
    for (OpenTool& open : TRY(findOpenToolsOfTask(pass, *record.toolId)))
        TRY(closeTool(pass, open));
    TRY(closeRequests(pass, Ended::Task));
    return Next::Continue;
}

Result<Next> closeTurn(RecordPass& pass, ProviderRecord& record)
{
    const bool sessionEnded = endsSession(record);
    const bool wakeEnded = pass.batch.slot.agent->tracker.wake && endsWake(record);
    if (pass.turnClosed || (!sessionEnded && !wakeEnded && !endsTurn(record)))
        return Next::Continue;
    pass.turnClosed = true;
    TRY(closeTools(pass, sessionEnded));
    TRY(closeRequests(pass, sessionEnded ? Ended::Session : Ended::Turn));
    return Next::Continue;
}

} // namespace korvo::host
