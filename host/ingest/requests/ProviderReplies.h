#pragma once

#include "base/JsonValue.h"
#include "core/SessionTarget.h"
#include "core/records/provider/ProviderRecord.h"

#include <string>

// What an agent reads when its question or its request for an approval is answered, in its own protocol: a line for its
// standard input, or the whole HTTP request for an OpenCode server.
namespace korvo::host {

class Store;

struct ProviderReplyInput {
    std::string_view text = {}; // of a refusal: why, for the agent
    json::Value payload;        // the request's input as it was recorded; of a question with the person's `answers`
    bool allow = false;         // approved, or answered
};

// `requestId` is the one that the request is stored under, `project` the session's folder.
//
// `InvalidIdentifier`, `ResponseTooLarge`; `InvalidPermissionOptions` when the agent offers no way to approve once;
// `InvalidProviderQuestion` for a question that a prompt answers; `InvalidToolInput`, `InvalidInput`,
// `IncompleteAnswers` and those of host/provider/Members.h for a payload that can't be answered.
Result<std::string> buildProviderRequestReply(AgentKind agent, std::string_view project, std::string_view requestId,
                                              const ProviderReplyInput& input);

// Why the host declines a request instead of asking the person, for programs and in words.
struct Decline {
    std::string_view name;
    std::string_view text;
};

inline constexpr Decline lateSubagentRequest{
    "provider_subagent_request_declined",
    "Korvo declined a sub-agent's request because the session's turn had ended."};

// Refuses a recorded request on the host's part. The reply waits in its row's `decision`, behind all refusals before
// it, until it's sent; a question that only a prompt could answer has none. A request that isn't pending any more stays
// as it is. The record needs agent, kind, request id and data.
Outcome refuseProviderRequest(Store& store, const core::SessionTarget& session, std::string_view project,
                              const ProviderRecord& request, std::string_view reason);

} // namespace korvo::host
