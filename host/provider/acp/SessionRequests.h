#pragma once

#include "base/Result.h"
#include "core/protocol/SessionMembers.h"

#include <optional>
#include <string>
#include <string_view>

// What the host says to an ACP agent, each a line with its line feed.
namespace korvo::host::acp {

using namespace protocol;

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

// To the open conversation. The command's id goes along, so that the agent's answer says which command it belongs to.
Result<std::string> promptRequest(std::string_view nativeSession, std::string_view command, std::string_view text);
Result<std::string> cancelNotice(std::string_view nativeSession);
// One of the settings that the agent offers. `InvalidACPConfiguration` for a change that says no value.
Result<std::string> settingRequest(std::string_view nativeSession, std::string_view command,
                                   const ConfigurationChange& change);

} // namespace korvo::host::acp
