#pragma once

#include "core/SessionTarget.h"
#include "core/records/provider/ProviderRecord.h"

#include <string>

namespace korvo {
class Store;
}

// What an agent tells of itself beside its work: in which mode it runs, which commands it offers, how it can be set. It
// is kept for the clients, and settles what the host had asked for. Only within a write transaction; records that tell
// nothing of the kind change nothing.
namespace korvo::host {

struct PermissionReport {
    std::optional<std::string> mode;      // the agent runs in it now
    std::optional<ProviderRecord> notice; // for the person: it isn't the one that was chosen
};

// `agentEnded`: whatever was asked for isn't answered any more.
Result<PermissionReport> followPermission(Store& store, const core::SessionTarget& session,
                                          const ProviderRecord& record, bool agentEnded, Arena& arena);

// After a restart: true when nobody knows whether the agent has heard that it was to switch. What it reports settles that.
Result<bool> doubtPermissionSwitch(Store& store, const SessionId& session);

// The slash commands. `InvalidProviderMessage` and its like for a list that no agent program of ours gives.
Outcome followCommands(Store& store, const core::SessionTarget& session, const ProviderRecord& record, Arena& arena);

// The settings of an ACP agent, and what became of a change to one.
Outcome followSettings(Store& store, const core::SessionTarget& session, const ProviderRecord& record, Arena& arena);

} // namespace korvo::host
