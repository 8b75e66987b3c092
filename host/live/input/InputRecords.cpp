/*
 * Writes the command and all that depends on it before the agent hears of it. `recordInput` goes
 * by which fields of the delivery are filled, not by its kind of operation, and leaves the rest
 * alone. It opens no transaction of its own, so after an error the caller has to roll back, or the
 * command would stay without its other records.
 */
#include "host/live/input/InputRecords.h"

#include "base/JsonRecord.h"
#include "database/Store.h"
#include "host/live/input/MessageFiles.h"
#include "host/provider/acp/SettingChanges.h"
#include "host/session/AgentPermission.h"

#include <cassert>

namespace korvo::host {
namespace {

// The condition on 'pending' lets only one answer win: a second finds no such row, changes 0 rows
// and fails.
constexpr Sql markUncertain =
    "UPDATE provider_requests SET state='uncertain',command_id=?,decision=? WHERE session=? AND incarnation=? AND id=? "
    "AND state='pending'";

Outcome markProviderRequestUncertain(Store& store, const core::SessionTarget& target, std::string_view command,
                                     const DecidedRequest& request)
{
    if (TRY(store.execute(markUncertain, command, request.decision, target.session.text(), target.incarnation.text(),
                          request.id)) != 1)
        return Error::ApprovalAlreadyHandled;
    return {};
}

Outcome recordPermissionSwitch(Store& store, const SessionId& session, const InputDelivery& delivery)
{
    Arena arena;
    AgentPermission permission = TRY(readAgentPermission(store, session, arena)).value_or(AgentPermission());
    permission.inherited = false; // from now on the session has a mode of its own
    // With no line to send now, the mode waits for the next turn; otherwise the agent's answer is
    // awaited.
    permission.phase = delivery.waitsForPrompt ? PermissionPhase::NextTurn : PermissionPhase::Awaiting;
    permission.requested = delivery.permission;
    permission.command = delivery.command;
    // A reason left from an earlier switch would be read as belonging to this one.
    permission.reason.reset();
    return writeAgentPermission(store, session, permission);
}

Outcome recordSettingChange(Store& store, const core::IncarnationId& incarnation, const InputDelivery& delivery)
{
    Arena arena;
    // The barrier gets the command's id, the same one that an acknowledgement must name later.
    TRY(acp::raiseBarrier(store, incarnation, delivery.command));
    return acp::writeSettingChange(store, TRY(json::read<acp::SettingChange>(delivery.settingChange, arena)));
}

} // namespace

Outcome recordInput(Store& store, const NewCommand& command, const InputDelivery& delivery)
{
    assert(store.inTransaction() && command.session);
    const core::SessionTarget& target = *command.session;
    TRY(insertCommand(store, command));
    if (delivery.request)
        TRY(markProviderRequestUncertain(store, target, command.id, *delivery.request));
    // Called for each input, but it writes nothing when there is neither text nor file, as with an
    // interrupt.
    TRY(attachMessageAssets(store, target, command.id, delivery.text, delivery.files));
    if (!delivery.permission.empty())
        TRY(recordPermissionSwitch(store, target.session, delivery));
    if (!delivery.settingChange.empty())
        TRY(recordSettingChange(store, target.incarnation, delivery));
    return {};
}

} // namespace korvo::host
