#pragma once

#include "base/JsonRecord.h"
#include "core/protocol/AgentSettings.h"

// The settings that an ACP agent offers for its session. The revision is a digest of them all, so that a person changes
// what they have seen and nothing else.
namespace korvo::host::acp {

using namespace protocol::acp;

// Checks the options and gives them their revision. `ACPConfigurationLimit` for too many of something,
// `ResponseTooLarge` beyond 65,536 bytes, `InvalidACPConfiguration` for the rest.
Result<Configuration> makeConfiguration(std::span<const ConfigOption> options, Arena& arena);

// From `configOptions`, or from `modes` of older agents, which become one option.
Result<Configuration> readAgentConfiguration(const json::Value& object, Arena& arena);

// The same options after the agent changed its mode by itself: `message` holds `currentModeId`.
Result<Configuration> applyCurrentMode(const Configuration& configuration, const json::Value& message, Arena& arena);

// As it stands in a record's data, under "korvoACPConfiguration"; none when it isn't there.
Result<std::string_view> writeConfigurationData(const Configuration& configuration, Arena& arena);
Result<std::optional<Configuration>> readConfigurationData(const json::Value& data, Arena& arena);

} // namespace korvo::host::acp
