#pragma once

#include "host/provider/LineHead.h"
#include "host/provider/Translation.h"

// An agent that asks something and gets no answer waits for ever. So whatever nobody serves or understands is refused
// in the agent's own protocol, the person is told, and the turn goes on.
namespace korvo::host {

// Claude Code asks for something, in the way that is known or in one that only looks like it.
bool isClaudeControlRequest(const LineHead& head);

// None when the line is no request that waits for an answer, or has no id to answer to: then `reason` stands.
// `description` is that of describeProviderLine.
Result<std::optional<Translation>> refuseProviderLine(AgentKind provider, const LineHead& head, Error reason,
                                                      std::string_view nativeSession, std::string_view description,
                                                      Arena& arena);

} // namespace korvo::host
