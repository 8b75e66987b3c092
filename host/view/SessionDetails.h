#pragma once

#include "core/protocol/SessionParts.h"
#include "host/ingest/ProviderLimits.h"
#include "host/provider/programs/PermissionModes.h"
#include "host/session/AgentPermission.h"
#include "host/session/ExitReason.h"
#include "host/session/SessionState.h"

// What clients are told of a session, piece by piece: the list of sessions and the status of one are made of these.
namespace korvo::host {

// Of a run whose row says that it ended, with the exit status there.
Result<SessionEnd> readSessionEnd(Store& store, const core::SessionTarget& run, std::optional<std::int64_t> exitStatus);

// None for an agent that has its own modes, or takes those of the agent above it.
Result<std::optional<SessionPermissionMode>> readPermissionMode(Store& store, const core::SessionTarget& run,
                                                                std::string_view provider);

// None when nothing waits.
Result<std::optional<std::vector<QueuedInput>>> readQueuedInputs(Store& store, const core::SessionTarget& run);

std::optional<SubagentWait> subagentsOf(const SessionStatus& status);

// The shell's name for a terminal, else none.
std::optional<std::string> shellOf(std::string_view provider, std::string_view executable);

} // namespace korvo::host
