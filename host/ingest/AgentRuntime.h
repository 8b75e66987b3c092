#pragma once

#include "core/records/provider/ItemIdentity.h"
#include "host/provider/AgentProtocol.h"
#include "host/provider/programs/ModelSettings.h"

#include <memory>
#include <string>

namespace korvo::host {

class ProjectLinks;
std::shared_ptr<ProjectLinks> newProjectLinks();

// What the host remembers of a running agent program between two pieces of its output, beside the turn tracker in its
// session's slot. It follows the store: what a transaction changed is put here once that has committed.
struct AgentRuntime {
    AgentKind kind{};
    std::string project;
    std::string conversation; // the agent's own id of it; empty until it's known
    std::string turn;         // the command that began the present turn, or the last one; empty before the first
    std::string permission;   // the mode in force; empty when the agent program has its own
    KeptSettings settings;    // that the session was started with
    TranslationState translation;
    core::StreamMemo items;
    std::shared_ptr<ProjectLinks> links = newProjectLinks(); // in `project`

    bool isReady = false;           // the opening exchange is complete
    bool isAdoptable = false;       // and that is stored, so that a new daemon can take the agent over
    bool isStopping = false;        // it is being ended: nothing new is begun

    // An input may or may not have reached it, so that it takes no other; perhaps not even the prompt of its turn.
    bool hasUncertainInput = false;
    bool hasUncertainPrompt = false;

    // Of a version that wasn't reviewed.
    std::string version;
    std::string reviewedVersion;

    const AgentProtocol& protocol() const { return protocolOf(kind); }
    AgentAddress address() const
    {
        return {.conversation = conversation,
                .project = project,
                .permission = permission,
                .settings = settings.view(),
                .state = &translation};
    }
};

} // namespace korvo::host
