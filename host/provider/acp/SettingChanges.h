#pragma once

#include "core/SessionTarget.h"
#include "host/provider/acp/Configuration.h"

namespace korvo {
class Store;
}

// A person's change to a setting that an ACP agent offers, from the moment it is asked for until the agent has
// answered. Meanwhile a barrier stands before the agent: it gets no other change, and no message whose meaning would
// depend on this one.
namespace korvo::host {

using namespace protocol;


namespace acp {

using protocol::acp::AgentState; // the host has one of its own

// The texts lie in the arena. `CorruptStorage` for a record that can't be read, as everywhere here.
Result<std::optional<SettingChange>> readSettingChange(Store& store, std::string_view command, Arena& arena);
Outcome writeSettingChange(Store& store, const SettingChange& change);

// The command that stands before this run of the session, if one does.
Result<std::optional<std::string>> readBarrier(Store& store, const core::IncarnationId& incarnation);

// `ACPConfigurationUncertain` when another one stands there.
Outcome raiseBarrier(Store& store, const core::IncarnationId& incarnation, std::string_view command);

// Nothing when another command stands there.
Outcome clearBarrier(Store& store, const core::IncarnationId& incarnation, std::string_view command);

// What the agent last said of itself; none before it did.
Result<std::optional<AgentState>> readAgentState(Store& store, const core::SessionTarget& target, Arena& arena);
Outcome writeAgentState(Store& store, const core::SessionTarget& target, const AgentState& state);

} // namespace acp
} // namespace korvo::host
