#pragma once

#include "host/process/Spawn.h"

namespace korvo::host {

// Starts the agent of a session. `SystemFdQuotaExceeded` when descriptors ran out, and else as
// `korvo_host_spawn_session`.
Result<Spawned> spawnSessionProcess(const SessionStart& start);

} // namespace korvo::host
