#pragma once

#include "core/protocol/SessionMembers.h"

#include "core/SessionTarget.h"

namespace korvo {
class Arena;
class Store;
}

// What the start of a session writes besides its row in `sessions`. All of it belongs into the start's own transaction.
namespace korvo::host {

using namespace protocol;


struct ParentRecord {
    core::SessionTarget parent;
    std::string_view name; // the child's, among its parent's children
    bool outlive = false;
};
Outcome insertSessionParent(Store& store, const SessionId& child, const ParentRecord& parent);

// A session that an agent started belongs to the tree of its parent; any other begins one.
Outcome insertSessionOrigin(Store& store, const SessionId& session, const std::optional<SessionId>& parent);

// `StorageFailed` when the session has settings already.
Outcome insertSessionSettings(Store& store, const SessionId& session, const ProviderSettings& settings);
Outcome writeSessionSettings(Store& store, const SessionId& session, const ProviderSettings& settings);

// An ended session goes on with another agent program, and a conversation of its own. `SessionRunning` when it hasn't
// ended.
Outcome resetEndedSessionProvider(Store& store, const SessionId& session, ProviderKind provider,
                                  std::string_view executable, const ProviderSettings& settings);

// The settings that a person wants for new sessions of this kind; without any, the agent program's own hold.
Outcome writeStartDefaults(Store& store, ProviderKind provider, const std::optional<ProviderSettings>& settings);
Result<std::optional<ProviderSettings>> readStartDefaults(Store& store, ProviderKind provider, Arena& arena);

} // namespace korvo::host
