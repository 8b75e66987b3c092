#pragma once

#include "host/provider/LineHead.h"
#include "host/provider/Translation.h"

// An agent that asks something and gets no answer waits for ever. So whatever nobody serves or understands is refused
// in the agent's own protocol, the person is told, and the turn goes on.
namespace korvo::host {

class AgentProtocol;

// None when the line is no request that waits for an answer, or has no id to answer to: then `reason` stands.
// `description` is that of describeProviderLine.
Result<std::optional<Translation>> refuseProviderLine(const AgentProtocol& agent, const LineHead& head, Error reason,
                                                      std::string_view nativeSession, std::string_view description,
                                                      Arena& arena);

// For agents that speak JSON-RPC: the id of a request, and the members that refuse it.
const json::Value* jsonRpcRequestId(const LineHead& head);
void writeJsonRpcRefusal(json::Writer& writer, const json::Value& id, Error reason, std::string_view text);

} // namespace korvo::host
