#pragma once

#include "host/platform/Processes.h"
#include "host/request/Requester.h"

#include <unordered_map>

namespace korvo::host {

// Which processes run for which session: an agent's first process, its guardian and its keeper. Whoever starts and ends
// them keeps this true; it tells whom a client belongs to that is one of them or descends from one.
class SessionProcesses {
public:
    void add(const ProcessIdentity& process, const AgentIdentity& agent) { agents_[process.id] = {process, agent}; }
    void remove(const AgentIdentity& agent);

    const AgentIdentity* find(const ProcessIdentity& process) const;

    // By the id alone, for the leader of a login session: it isn't used again as long as anyone is in that session.
    const AgentIdentity* findLeader(pid_t process) const;

    bool runs(const AgentIdentity& agent) const;
    std::size_t countSessions() const;

private:
    struct Member {
        ProcessIdentity process;
        AgentIdentity agent;
    };
    std::unordered_map<pid_t, Member> agents_;
};

} // namespace korvo::host
