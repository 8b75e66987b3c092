#pragma once

#include "base/Result.h"

#include <optional>
#include <string>
#include <string_view>

// The lines that open a conversation with an ACP agent, each with its line feed.
namespace korvo::host::acp {

struct SessionStart {
    std::string_view folder;                          // absolute, else `InvalidDirectory`
    bool takesSystemPrompt = false;                   // as the agent said of itself
    std::optional<std::string_view> instructions;     // of this session
    std::string_view defaultInstructions;             // when it has none
    std::optional<std::string_view> hostCommand;      // offered to the agent as its tools, when there is one
};

Result<std::string> sessionNewRequest(const SessionStart& start);

// `ResumeUnsupported` when the agent can't, before anything else is looked at.
Result<std::string> sessionLoadRequest(const SessionStart& start, std::string_view nativeSession, bool canLoad);

} // namespace korvo::host::acp
