#pragma once

#include "host/process/Spawn.h"

#include <optional>

namespace korvo::host {

// Starts the agent of a session. What it says on standard error goes to that place (host/platform/ErrorOutput.h), if one
// is named. `SystemFdQuotaExceeded` when descriptors ran out, and else as `korvo_host_spawn_session`.
Result<Spawned> spawnSessionProcess(const SessionStart& start, std::optional<std::size_t> errorPlace);

} // namespace korvo::host
