/*
 * Decides whether a session may change its permission mode and changes nothing itself. What is
 * wrong with the requested mode is told first, without the store; then come the things that stand
 * in the way for now, such as a pending switch, an open turn or subagents.
 */
#include "host/live/input/PermissionSwitch.h"

#include "core/protocol/HostRequest.h"
#include "host/live/LiveSession.h"
#include "host/provider/programs/PermissionModes.h"
#include "host/session/AgentPermission.h"
#include "host/session/SessionState.h"

namespace korvo::host {
namespace {

// Children noted for another incarnation don't count, as they belong to another run. Without a
// stored state there are none.
Result<bool> hasSubagentsAtWork(Store& store, const core::SessionTarget& target, Arena& arena)
{
    const auto state = TRY(readSessionState(store, target.session, arena));
    const auto isSubagent = [](const SessionChild& child) { return child.kind == ChildKind::HarnessSubagent; };
    return state && state->incarnation == target.incarnation && std::ranges::any_of(state->facts.children, isSubagent);
}

} // namespace

Outcome checkPermissionSwitch(const Call& call, const LiveSession& session, Store& store)
{
    if (!call.request.mode)
        return Error::InvalidRequest;
    const PermissionMode* const mode = findPermissionMode(session.slot.provider, *call.request.mode);
    if (!mode)
        return Error::UnsupportedPermissionMode;
    if (!mode->switchable)
        return Error::PermissionModeStartOnly;
    if (mode->confirmation)
        return Error::PermissionConfirmationRequired; // nobody can give one yet

    const auto permission = TRY(readAgentPermission(store, session.slot.target.session, call.arena));
    if (permission && permission->isSwitching())
        return Error::PermissionSwitchPending;
    // `isTurnOpen` reads the slot's agent, so the caller must have made sure that there is one.
    if (isTurnOpen(session))
        return Error::PermissionSwitchTurnRunning;
    if (TRY(hasSubagentsAtWork(store, session.slot.target, call.arena)))
        return Error::PermissionSwitchSubagentsRunning; // they would go on in the old mode
    // Comes last, so asking for the current mode while a switch is pending gives
    // `PermissionSwitchPending`.
    if (session.runtime.permission == mode->id)
        return Error::PermissionModeUnchanged;
    return {};
}

} // namespace korvo::host
