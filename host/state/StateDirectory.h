#pragma once

#include "host/state/StateClaim.h"
#include "host/store/StateFolder.h"

namespace korvo::host {

// A state directory that this process alone may use: the daemon, or a command that works on it while no daemon does.
// The locks go with the object.
struct StateDirectory {
    StateClaim claim;
    StateFolder folder;
    FileDescriptor hostLock;     // "host.lock"
    FileDescriptor processLock;  // "host.processes", held alone, to keep agents away
};

enum class Missing : bool { refuse, create };
enum class Agents : bool { allowed, ended };

// For commands. `HostAlreadyRunning`; `HostAgentsNotDrained` when agents must have ended and one lives;
// `StoreRotationIncomplete` or `BackupRestoreIncomplete` when such an operation has to be finished first; otherwise
// what StateClaim and StateFolder say.
Result<StateDirectory> openStateDirectory(const std::string& path, Agents agents);

// The same for a place that is claimed already.
Result<StateDirectory> openStateDirectory(StateClaim claim, Missing missing, Agents agents);

} // namespace korvo::host
