#pragma once

#include "base/FileDescriptor.h"
#include "host/process/guardian/GuardianCommand.h"
#include "host/process/guardian/GuardianProof.h"
#include "host/process/guardian/HostAuthority.h"

#include <csignal>

namespace korvo::host {

// What a guardian has in its hands once its agent may run.
struct GuardedAgent {
    const GuardianCommand& command;
    const HostAuthority& authority;
    pid_t agent;
    pid_t daemon; // the one that started it
    GuardianKey key;
    FileDescriptor stateDirectory;
    FileDescriptor processes;
    FileDescriptor lease;
    FileDescriptor listener;
    FileDescriptor control;    // to the daemon
    FileDescriptor connection; // the host's end of it
    FileDescriptor errors;     // the reading end of standard error, or nothing
    int signals;               // a signalfd
};

// The signals that a guardian takes from that descriptor. All but SIGCHLD end the agent.
sigset_t guardianSignals();

// Obeys the daemon, waits for the next one when it goes, and returns when the agent has ended, all that it started is
// gone, and a daemon has got what it still had to say. Gives back the agent's exit status.
int superviseAgent(GuardedAgent guarded);

} // namespace korvo::host
