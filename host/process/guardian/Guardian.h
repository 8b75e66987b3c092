#pragma once

#include <span>
#include <string>
#include <string_view>

namespace korvo::host {

// "korvo-host guardian …", which only a daemon runs (see GuardianCommand.h): starts an agent, survives the daemon and
// hands the agent to the next one. `words` begin with "guardian". Returns the exit status: the agent's, or 126 when it
// couldn't be started. `serviceBus` is named in tests only.
int runGuardian(std::span<const std::string_view> words, const std::string& serviceBus = "");

// "korvo-host confined-agent guardian …": the agent's process behind its walls, which becomes the agent's program.
int runConfinedAgent(std::span<const std::string_view> words);

} // namespace korvo::host
