#pragma once

#include "base/Result.h"

// What becomes of agents when the daemon stops. Both run the event loop themselves, so nobody else may be served any
// more. They can take 30 seconds, of which the service manager is told; agents that are idle are gone at once.
namespace korvo::host {

class LiveSessions;

// Ends every agent with all that it has started, and records their ends. `ShutdownStorageIncomplete` when that can't be
// done in time, `HostAgentsNotDrained` when a guardian is left that nobody could reach.
Outcome drainForStop(LiveSessions& sessions);

// Leaves them to the next daemon: each is brought to a point where that can go on. Those that can't be taken over end.
Outcome handOverAgents(LiveSessions& sessions);

// Whether whoever stops this daemon wants its agents to go on.
bool agentsSurviveStop();

} // namespace korvo::host
