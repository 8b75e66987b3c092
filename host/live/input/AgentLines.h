#pragma once

#include "core/records/provider/RecordWords.h"
#include "host/request/SessionMembers.h"

#include <string>

// What the host says to agents while their session runs, in the words of each agent program: whole lines with their
// line feed, nothing but text in and text out. `InvalidIdentifier`, `InvalidPrompt`, `ResponseTooLarge`, and
// `ProviderNotInThisBuild` for agents that can't be started yet.
//
// The command's id goes along, so that the agent's answer says which command it belongs to
// (host/provider/RequestIds.h).
namespace korvo::host {

struct AgentAddress {
    AgentKind kind{};
    std::string_view conversation; // the agent's own id of it
};

// `InvalidPrompt` for what the agent can't be told: nothing at all, or to leave its conversation for another.
Outcome checkPrompt(AgentKind agent, std::string_view text);

// The text that begins a turn.
Result<std::string> encodeProviderPrompt(const AgentAddress& agent, std::string_view command, std::string_view text);

// The same for Claude Code alone, which may not know its conversation yet. `composed` marks a text that the host wrote
// and no person.
Result<std::string> encodeClaudeUserMessage(std::string_view conversation, std::string_view command,
                                            std::string_view text, bool composed = false);

Result<std::string> encodeProviderInterrupt(const AgentAddress& agent, std::string_view command);

// `UnsupportedPermissionMode` for a mode that the agent doesn't have, or can't be told.
Result<std::string> encodeProviderPermissionChange(const AgentAddress& agent, std::string_view command,
                                                   std::string_view mode);

// One of the settings that an ACP agent offers. `InvalidACPConfiguration` for a change that says no value.
Result<std::string> buildAcpConfigurationCall(std::string_view conversation, std::string_view command,
                                              const ConfigurationChange& change);

} // namespace korvo::host
