#pragma once

#include "base/Secret.h"
#include "core/SessionTarget.h"
#include "host/provider/programs/LaunchArguments.h"

namespace korvo {
class RandomSource;
class Store;
}

// How an agent calls back into its host, and how the host knows it again.
namespace korvo::host {

struct AgentVariables {
    std::vector<std::string> variables; // for `ProgramStart`, with the token among them: wiped with the object
    std::array<Byte, 32> tokenDigest;

    // What "KORVO_AGENT_TOKEN" says.
    std::string_view token() const;

    AgentVariables() = default;
    AgentVariables(AgentVariables&&) = default;
    AgentVariables& operator=(AgentVariables&&) = default;
    ~AgentVariables();
};

// With a new token each time. `EntropyUnavailable`.
Result<AgentVariables> makeAgentVariables(const HostPlaces& host, const core::SessionTarget& agent,
                                          RandomSource& random);

// Lets the agent in. Only within the transaction that starts it.
Outcome insertAgentCredential(Store& store, const core::SessionTarget& agent, std::span<const Byte, 32> tokenDigest);

// 32 characters of base64url, for a terminal.
Result<std::string> makeLaunchCredential(RandomSource& random);

} // namespace korvo::host
