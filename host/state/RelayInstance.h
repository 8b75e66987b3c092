#pragma once

#include "base/Identifier.h"
#include "base/Random.h"

namespace korvo::host {

class StateFolder;

// Which copy of a host's state directory this is, for the relay. It is drawn anew when the directory or its
// "host.processes" turns out to be another one than when it was recorded: after a copy or a restore, not after a
// restart.
using RelayInstanceId = Identifier<struct RelayInstanceTag, 16>;

// `processLock` is "host.processes", held: so no two processes draw one. `UnsafeStateFile`, or `InvalidStateRecord` for
// a record that is damaged.
Result<RelayInstanceId> loadRelayInstance(const StateFolder& state, int processLock, RandomSource& random);

// For commands. `HostAgentsNotDrained` when the lock can't be had.
Result<RelayInstanceId> loadRelayInstanceLocked(const StateFolder& state, RandomSource& random);

} // namespace korvo::host
