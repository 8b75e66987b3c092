#pragma once

#include "host/session/SessionTransitions.h"

namespace korvo::host {

// What all steps of one cause share.
struct StepContext {
    Store& store;
    Arena& arena;
    std::int64_t now;
    std::optional<std::uint64_t> record; // the agent's record that told of it
};

// Moves one session, and none above it: its new state, or none when the cause didn't fit.
Result<std::optional<SessionState>> stepSessionState(const StepContext& context, const core::SessionTarget& target,
                                                     const CauseEvent& event);

// The same for a state that was just read, of this very run. False when the cause didn't fit; then it is as it was.
Result<bool> stepKnownState(const StepContext& context, const core::SessionTarget& target, SessionState& state,
                            const CauseEvent& event);

bool isSameRequest(const AttentionRequest& one, const AttentionRequest& other);
bool isSameChild(const SessionChild& one, const SessionChild& other);

} // namespace korvo::host
