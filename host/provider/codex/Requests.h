#pragma once

#include "host/provider/AgentProtocol.h"

// What the host says to Codex's app server, each a line with its line feed.
namespace korvo::host::codex {

std::string initializedNotice();
Result<std::string> skillsRequest(std::string_view folder); // `InvalidDirectory`
// Begins a thread, or goes on with the one that the address names.
Result<std::string> threadRequest(const AgentAddress& agent, bool resumes);

Result<std::string> turnRequest(const AgentAddress& agent, const PromptText& prompt, bool isData);
// Of the own turn and of all turns of sub-agents: a line for each. `NoActiveTurn`.
Result<std::string> interruptRequests(const AgentAddress& agent, std::string_view command);

} // namespace korvo::host::codex
