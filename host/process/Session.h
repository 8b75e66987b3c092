#pragma once

#include "host/platform/Processes.h"

#include "base/Result.h"

#include <functional>

// Each agent has a session of its own, led by its keeper or guardian, to which orphans of the agent fall. So all that an
// agent has started stays below its leader, even what has left the session, and is signalled process by process.
namespace korvo::host {

struct Sweep {
    bool found = false;  // a process was signalled or, with signal 0, lives
    bool failed = false; // one couldn't be
};

// Which processes to pass over: the program that makes an agent's sandbox, say, which would take the agent with it.
using Spared = std::function<bool(const ProcessSnapshot&)>;

// Signals everything below `leader`, but neither the leader nor the caller. SIGSTOP passes over what stands still
// already. SIGTERM and SIGHUP also wake what stands still, which would never see them.
Sweep sweepSession(pid_t leader, int signal, const Spared& spared = {});

// Stops everything before killing it, so that nothing can fork faster than it dies. False if something may live.
bool freezeAndKill(pid_t leader);

// For the leader itself: returns when nothing else of its session lives.
void killSession();

// Of what `waitpid` tells: 128 and the signal's number for a process that a signal ended, as shells have it.
int exitStatusOf(int status);

// While an agent's budget is used up, its session stands still. `held` gets the processes that this stopped, and only
// they go on later. False when none needed it. `InvalidArgument` unless `leader` leads a session, `SessionFailed` when a
// process couldn't be stopped.
using BudgetList = std::vector<ProcessIdentity>;
Result<bool> korvo_host_budget_hold(pid_t leader, BudgetList& held);
Outcome korvo_host_budget_release(BudgetList& held); // `SessionFailed`; what couldn't be woken stays in the list

} // namespace korvo::host
