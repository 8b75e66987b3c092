#pragma once

#include "base/Identifier.h"
#include "base/Record.h"
#include "core/protocol/SessionParts.h"

namespace korvo {
class Arena;
class Store;
}

// How freely a session's agent may act, and how a switch to another mode stands.
namespace korvo::host {

using namespace protocol;


struct AgentPermission {
    using Text = std::optional<std::string_view>;

    std::optional<bool> inherited; // from the session that started it, which then has the say; not known when absent
    Text mode;
    PermissionPhase phase = PermissionPhase::Launched;
    Text requested;
    Text command;  // that asked for it
    Text reason;   // for the person
    Text unlisted; // what the agent reported, when that is no mode of ours

    bool isSwitching() const { return phase == PermissionPhase::Awaiting || phase == PermissionPhase::NextTurn; }
};

constexpr auto members(Record<AgentPermission>)
{
    return record(optional("inherited", &AgentPermission::inherited), optional("mode", &AgentPermission::mode),
                  optional("phase", &AgentPermission::phase), optional("requested", &AgentPermission::requested),
                  optional("command", &AgentPermission::command), optional("reason", &AgentPermission::reason),
                  optional("unlisted", &AgentPermission::unlisted));
}

std::string agentPermissionKey(const SessionId& session); // in `meta`

// None for a session of which nothing was written. The texts lie in the arena.
Result<std::optional<AgentPermission>> readAgentPermission(Store& store, const SessionId& session, Arena& arena);

// Clients see it in their lists of sessions.
Outcome writeAgentPermission(Store& store, const SessionId& session, const AgentPermission& permission);

// The mode that the session's agent is to run in when `asked` is asked for: none when it has no mode of its own.
// `PermissionProvenanceUnknown` when nobody can say.
Result<std::optional<std::string_view>> effectivePermissionMode(Store& store, const SessionId& session,
                                                                std::optional<std::string_view> asked, Arena& arena);

} // namespace korvo::host
