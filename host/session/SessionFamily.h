#pragma once

#include "host/session/SessionState.h"

#include <string>

// An agent may start others. What they do shows in the states of all sessions above them, up to nine levels.
namespace korvo::host {

struct ParentLink {
    SessionId parent;
    core::IncarnationId parentIncarnation;
    std::string name;     // of the child, among its parent's: 1 to 32 of a-z, 0-9, "_", "-"
    bool outlive = false; // the child goes on when its parent ends
};

Result<std::optional<ParentLink>> readSessionParent(Store& store, const SessionId& session);

// Whether the session is the ancestor itself, or at most nine levels below it.
Result<bool> isInTreeOf(Store& store, const SessionId& ancestor, const SessionId& session);

// A child as its parent sees it.
struct ChildView {
    core::SessionTarget target;
    std::string_view name;
    SessionActivity activity;
    std::int64_t startedAt = 0;
    std::optional<AttentionRequest> request = {}; // the first that waits
};

// Brings the parent's state in line with its child's: whether that is at work or out of sight, and what it asks. The
// parent's new state, or none when nothing changed. Only within a write transaction.
Result<std::optional<SessionState>> mirrorChildIntoParent(Store& store, const core::SessionTarget& parent,
                                                          const ChildView& child, std::int64_t now, Arena& arena);

// Carries a state that has just changed up to the sessions above, as far as it changes theirs.
Outcome propagateToAncestors(Store& store, const core::SessionTarget& target, SessionState state, std::int64_t now,
                             Arena& arena);

} // namespace korvo::host
