#pragma once

#include "host/platform/Processes.h"

#include <vector>

// Tells apart who calls on a local socket: the owner's programs, the agents that the host runs, and whatever left an
// agent's session to pass for something else. Nobody is taken at their word; the system says whose child a process is.
namespace korvo::host {

class SessionProcesses;
struct Requester;

// Where the host itself comes from, looked up once at the start. What it was started from is the owner's.
struct HostOrigin {
    static HostOrigin find();

    ProcessIdentity self;
    std::vector<ProcessIdentity> ancestors; // nearest first, at most 16, none from a service manager upwards
    bool hasOwnGroup = false;               // the service manager keeps nothing else in the host's control group
};

// Fills in the process at the other end, and what it is. One that can't be told stays nobody, and limited.
void identifyLocalPeer(int socket, const HostOrigin& origin, const SessionProcesses& sessions, Requester& requester);

} // namespace korvo::host
