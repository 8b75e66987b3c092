#include "host/live/delivery/ArrivalProof.h"

#include "database/Store.h"
#include "host/ingest/TurnMoves.h"
#include "host/live/LiveSession.h"
#include "host/provider/RequestIds.h"

namespace korvo::host {
namespace {

// An agent that has been given a later turn is over all earlier ones.
constexpr Sql selectUncertain =
    "SELECT id FROM commands WHERE session=?1 AND incarnation=?2 AND state='uncertain' AND (op IN ('session.answer',"
    "'session.approve','session.deny','session.interrupt') OR (id=?3 AND op IN ('session.start','session.resume',"
    "'session.message')))";

bool isReplyTo(const ProviderRecord& record, std::string_view command)
{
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

} // namespace

Result<bool> proveArrival(Store& store, const LiveSession& session, std::span<const ProviderRecord> records)
{
    const auto proves = [&](std::string_view command) {
        const bool beganTurn = command == session.runtime.turn;
        return std::ranges::any_of(records, [&](const ProviderRecord& record) {
            return isReplyTo(record, command) || (beganTurn && isWorkOfTurn(record));
        });
    };
    const std::string id = session.slot.target.session.text();
    const std::string incarnation = session.slot.target.incarnation.text();
    std::vector<std::string> proven;
    bool isSettled = true;
    {
        auto commands = TRY(store.prepare(selectUncertain, id, incarnation, session.runtime.turn));
        while (TRY(commands.step())) {
            if (proves(commands.columnText(0)))
                proven.emplace_back(commands.columnText(0));
            else
                isSettled = false;
        }
    }
    for (const std::string& command : proven)
        TRY(setCommandState(store, command, CommandState::Dispatched));
    return isSettled;
}

} // namespace korvo::host
