#pragma once

#include "base/Result.h"

#include <string>

namespace korvo::host {

// Tells Claude Code what an agent can ask of its host: a folder with a manifest and a skill, written anew at each start
// of the host. `path` is where sessions are told that it lies (`agentPluginPath`).
Outcome installAgentPlugin(const std::string& path);

} // namespace korvo::host
