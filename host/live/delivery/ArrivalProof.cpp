/*
 * Looks in newly read provider records for proof that inputs with an unknown fate did reach their
 * agent, and settles those that did. One query collects the candidates of the session's current
 * incarnation, and three predicates then hold them against the records. A proven input goes
 * through settleArrived, which has a transaction of its own. Two flags in the session's runtime
 * say what is still open, and while nothing is, the query is skipped.
 */
#include "host/live/delivery/ArrivalProof.h"

#include "database/Store.h"
#include "host/ingest/TurnMoves.h"
#include "host/live/InputDelivery.h"
#include "host/live/LiveServices.h"
#include "host/live/LiveSession.h"
#include "host/live/delivery/InputSettlement.h"
#include "host/provider/RequestIds.h"
#include "host/session/RecordIds.h"

namespace korvo::host {
namespace {

// An agent that has been given a later turn is over all earlier ones. A task from the queue keeps its command pending.
constexpr Sql selectUncertain =
    "SELECT c.id,c.op,r.id,r.tool,r.decision,COALESCE(m.text,q.text),q.request FROM commands c LEFT JOIN "
    "provider_requests r ON r.command_id=c.id AND r.session=c.session AND r.incarnation=c.incarnation LEFT JOIN "
    "message_assets m ON m.command=c.id LEFT JOIN queued_tasks q ON q.command=c.id WHERE c.session=?1 AND "
    "c.incarnation=?2 AND ((c.state='uncertain' AND c.op IN ('session.answer','session.approve','session.deny')) OR "
    "(c.id=?3 AND (c.state='uncertain' OR q.state='held') AND c.op IN ('session.start','session.resume',"
    "'session.message')))";

struct UncertainInput {
    InputDelivery delivery;
    std::string tool; // that the agent wanted to use
};

// The current turn's command is the third parameter, so a prompt is found only if it began that
// turn, while answers and approvals are found for the whole incarnation.
Result<std::vector<UncertainInput>> findUncertain(Store& store, const LiveSession& session)
{
    const std::string id = session.slot.target.session.text();
    const std::string incarnation = session.slot.target.incarnation.text();
    std::vector<UncertainInput> inputs;
    auto rows = TRY(store.prepare(selectUncertain, id, incarnation, session.runtime.turn));
    while (TRY(rows.step())) {
        const auto op = methodNamed(rows.columnText(1));
        if (!op)
            return Error::CorruptStorage;
        UncertainInput& input = inputs.emplace_back();
        input.delivery.command = rows.columnText(0);
        input.delivery.op = *op;
        // Filled in ahead of the proof: the caller passes a delivery on only once a record has
        // shown that it arrived.
        input.delivery.state = CommandState::Dispatched;
        input.delivery.text = rows.columnText(5);
        input.delivery.composed =
            !rows.columnIsNull(6) && messageOrigin(rows.columnText(6)) != MessageOrigin::Person;
        if (!rows.columnIsNull(2))
            input.delivery.request = {std::string(rows.columnText(2)), std::string(rows.columnText(4))};
        input.tool = rows.columnText(3);
    }
    return inputs;
}

bool isReplyTo(const ProviderRecord& record, std::string_view command)
{
    // A record with status Request is the agent asking, not a reply, even though it bears an id.
    if (!record.requestId || record.controlStatus == ControlStatus::Request)
        return false;
    const std::string_view id = *record.requestId;
    return id == command || requestIdSuffix(id) == command;
}

// Sub-agents and tasks in the background may still be at an earlier one.
bool isWorkOfTurn(const ProviderRecord& record)
{
    return (isWork(record) || record.kind == ProviderRecordKind::Turn) && !record.parentToolId &&
           record.origin != RecordOrigin::Background && record.scope == ProviderRecordScope::Turn;
}

// The tool has begun, or has ended without having been allowed.
bool isUseOf(const ProviderRecord& record, std::string_view tool)
{
    // Prompts have no tool, and the check for an empty name keeps them from matching here.
    return !tool.empty() && record.toolId == tool && !record.requestId && record.toolStatus &&
           *record.toolStatus != ToolStatus::Pending;
}

} // namespace

Outcome settleArrivals(LiveServices& services, LiveSession& session, std::span<const ProviderRecord> records)
{
    AgentRuntime& runtime = session.runtime;
    if (!runtime.hasUncertainInput || records.empty())
        return {};
    bool isAllSettled = true;
    for (const UncertainInput& input : TRY(findUncertain(services.store, session))) {
        const bool beganTurn = input.delivery.command == runtime.turn;
        const bool hasArrived = std::ranges::any_of(records, [&](const ProviderRecord& record) {
            return isReplyTo(record, input.delivery.command) || isUseOf(record, input.tool) ||
                   (beganTurn && isWorkOfTurn(record));
        });
        if (hasArrived)
            TRY(settleArrived(services, session, input.delivery));
        isAllSettled &= hasArrived;
        // Lowered only after settleArrived, which still reads this flag to tell whether the
        // message confirms the turn. A proven answer that began no turn leaves it as it was.
        runtime.hasUncertainPrompt &= !(beganTurn && hasArrived);
    }
    // If settling fails above, this isn't reached and the next records start the search again.
    // With no candidates at all the flag is lowered too.
    runtime.hasUncertainInput = !isAllSettled;
    return {};
}

} // namespace korvo::host
