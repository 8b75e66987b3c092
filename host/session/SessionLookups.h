#pragma once

#include "core/protocol/SessionMembers.h"
#include "host/request/WorkspaceRecord.h"

#include "core/SessionTarget.h"

namespace korvo {
class Arena;
}

// What several services ask the store about a session.
namespace korvo::host {

// A session as other agents know it.
struct AgentProfile {
    core::SessionTarget target;
    std::string provider;
    std::string project;
    std::string name;   // among its parent's children; its id when it has no parent
    std::string parent; // a session's id; empty for one that has none
};

Result<AgentProfile> readAgentProfile(Store& store, const HostId& host, const SessionId& session); // `AgentNotFound`

// Who began a session: a person or an agent. `notify` says whether the person is told when it finishes.
struct SessionBeginning {
    bool byAgent = false;
    std::optional<bool> notify;

    bool tellsPerson() const { return notify.value_or(!byAgent); }
};

// `byAgent` is for a session of which nothing is known.
Result<SessionBeginning> readSessionOrigin(Store& store, const SessionId& session, bool byAgent);

// Whether an ended session is over for good: it never had a conversation to go on with, was for practice, or its
// workspace was thrown away. `practiceRoot` is the folder that holds the folder "practice".
Result<bool> participantCannotResume(Store& store, const SessionId& session, std::string_view practiceRoot);

// "<root>/practice/" and 1 to 6 digits.
bool isPracticeProject(std::string_view project, std::string_view practiceRoot);

// The session's own folder; `starting` for one that is being made, under the id of its start.
std::string agentWorkspaceKey(bool starting, std::string_view id);
Result<std::optional<WorkspaceRecord>> readAgentWorkspace(Store& store, bool starting, std::string_view id);
std::string agentArtifactKey(std::string_view artifact);

// How the agent was launched. The texts lie in the arena.
std::string sessionSettingsKey(const SessionId& session);
Result<std::optional<ProviderSettings>> readSessionSettings(Store& store, const SessionId& session, Arena& arena);

} // namespace korvo::host
