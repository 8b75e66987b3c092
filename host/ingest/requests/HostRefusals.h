#pragma once

#include "base/JsonValue.h"
#include "core/SessionTarget.h"
#include "core/records/provider/ProviderRecord.h"

#include <string>
#include <vector>

namespace korvo {
class Store;
}

// Requests of agents that the host declines itself.
namespace korvo::host {

class AgentProtocol;

// Why the host declines a request instead of asking the person, for programs and in words.
struct Decline {
    std::string_view name;
    std::string_view text;
};

inline constexpr Decline lateSubagentRequest{
    "provider_subagent_request_declined",
    "Korvo declined a sub-agent's request because the session's turn had ended."};

inline constexpr Decline interruptedRequest{"provider_request_interrupted",
                                            "Korvo cancelled this request because the turn was interrupted."};

// Refuses a recorded request on the host's part. The reply waits in its row's `decision`, behind all refusals before
// it, until it's sent; a question that only a prompt could answer has none. A request that isn't pending any more stays
// as it is. The record needs agent, kind, request id and data.
Outcome refuseProviderRequest(Store& store, const core::SessionTarget& session, std::string_view project,
                              const ProviderRecord& request, std::string_view reason);

// Whoever interrupts such an agent has to answer all that it has asked as cancelled, or it waits on. These are the ids of
// its pending requests, which are refused so.
Result<std::vector<std::string>> cancelProviderRequests(Store& store, const core::SessionTarget& session,
                                                        const AgentProtocol& agent);

} // namespace korvo::host
