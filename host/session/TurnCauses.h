#pragma once

#include "host/session/SessionTransitions.h"
#include "host/session/TurnTracker.h"

namespace korvo::host {

// A request of the agent, as its slot in the tracker and as the session's state name it.
struct TrackedRequest {
    AttentionKey key;
    AttentionRequest request;
};

// What reading a piece of the agent's output has changed.
struct TurnChange {
    const TurnTracker& before;
    const TurnTracker& after;
    std::span<const TrackedRequest> requests = {}; // at least those that came or went
    bool providerWait = false;                     // the agent said that it waits for its provider
    bool output = false;                           // it said anything else
};

// The causes in it that the session's state has yet to hear of: of turns, wakes, requests and retries, in order, and that
// the host is sure again.
std::vector<CauseEvent> causesOf(const TurnChange& change, const SessionFacts& facts);

// Applies them. Only within a write transaction.
Outcome applyTurnChange(Store& store, const core::SessionTarget& target, const TurnChange& change, std::int64_t now,
                        std::optional<std::uint64_t> record = {});

// What the agent is at, for a session of which nobody was sure; none when nobody is now.
std::optional<CauseEvent> confirmationOf(TurnPhase phase);

} // namespace korvo::host
