#pragma once

#include "host/live/input/PrepareInput.h"

namespace korvo::host {

// Whether the agent can go over to the mode that the call names, while it rests and nothing else is being changed.
// `InvalidRequest` for none, `UnsupportedPermissionMode`, `PermissionModeStartOnly`, `PermissionConfirmationRequired`,
// `PermissionSwitchPending`, `PermissionSwitchTurnRunning`, `PermissionSwitchSubagentsRunning`,
// `PermissionModeUnchanged`.
Outcome checkPermissionSwitch(const Call& call, const LiveSession& session, Store& store);

} // namespace korvo::host
