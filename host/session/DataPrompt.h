#pragma once

#include "base/Random.h"

#include <string>

namespace korvo::host {

// Messages with this first line are data of another agent, not instructions.
inline constexpr std::string_view dataMessageHeader = "A2A message (data)\n";

// Such a message as an ACP agent gets it: one line of JSON with its newline. The data stands between lines that name a
// fresh random number, so that nothing in it can pass for its end. `InvalidPrompt` without the header,
// `InvalidIdentifier` when the command's id or the data isn't proper UTF-8.
Result<std::string> writeDataPrompt(std::string_view command, std::string_view agentSession, std::string_view message,
                                    RandomSource& random);

} // namespace korvo::host
