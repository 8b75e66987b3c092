/*
 * Keeps in memory which process belongs to which agent, by process id, and in which control groups
 * they have run. One agent can have several processes: `remove` drops all of them together, but
 * their groups stay known.
 */
#include "host/session/SessionProcesses.h"

#include "host/platform/Peers.h"

#include <algorithm>

namespace korvo::host {

void SessionProcesses::add(const ProcessIdentity& process, const AgentIdentity& agent)
{
    // A new process with an id that is already listed replaces the old entry.
    agents_[process.id] = {process, agent};
    if (std::string group = controlGroupOf(process.id); !group.empty())
        groups_.insert(std::move(group));
}

void SessionProcesses::remove(const AgentIdentity& agent)
{
    std::erase_if(agents_, [&](const auto& entry) { return entry.second.agent == agent; });
}

const AgentIdentity* SessionProcesses::find(const ProcessIdentity& process) const
{
    const auto place = agents_.find(process.id);
    // Process ids are used again, so the whole identity has to match. The pointer leads into the
    // map and holds only until that entry is removed.
    return place == agents_.end() || place->second.process != process ? nullptr : &place->second.agent;
}

const AgentIdentity* SessionProcesses::findLeader(pid_t process) const
{
    const auto place = agents_.find(process);
    return place == agents_.end() ? nullptr : &place->second.agent;
}

std::size_t SessionProcesses::countSessions() const
{
    // A set, because three processes of one session must count as one.
    std::unordered_set<SessionId> sessions;
    for (const auto& [process, member] : agents_)
        sessions.insert(member.agent.session);
    return sessions.size();
}

bool SessionProcesses::runs(const AgentIdentity& agent) const
{
    return std::ranges::any_of(agents_, [&](const auto& entry) { return entry.second.agent == agent; });
}

} // namespace korvo::host
