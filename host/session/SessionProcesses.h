#pragma once

#include "host/platform/Processes.h"
#include "host/request/Requester.h"

#include <string>
#include <unordered_map>
#include <unordered_set>

namespace korvo::host {

// Which processes run for which session: an agent's first process, its guardian and its keeper. Whoever starts and ends
// them keeps this true; it tells whom a client belongs to that is one of them or descends from one.
class SessionProcesses {
public:
    void add(const ProcessIdentity& process, const AgentIdentity& agent);
    void remove(const AgentIdentity& agent);

    const AgentIdentity* find(const ProcessIdentity& process) const;

    // By the id alone, for the leader of a login session: it isn't used again as long as anyone is in that session.
    const AgentIdentity* findLeader(pid_t process) const;

    bool runs(const AgentIdentity& agent) const;

    // Whether any of them ever was in this control group, in which what they have left behind still is. Those of earlier
    // daemons are added by `recallAgentGroups`.
    bool haveRunIn(const std::string& group) const { return groups_.contains(group); }
    void addGroup(std::string group) { groups_.insert(std::move(group)); }

    std::size_t countSessions() const;

private:
    struct Member {
        ProcessIdentity process;
        AgentIdentity agent;
    };
    std::unordered_map<pid_t, Member> agents_;
    std::unordered_set<std::string> groups_; // the host's own, and those of the daemons whose agents it has taken back
};

} // namespace korvo::host
