#pragma once

#include "core/SessionTarget.h"
#include "core/protocol/SessionMembers.h"
#include "host/request/Call.h"
#include "host/session/TurnTracker.h"

namespace korvo::host {

// Why the host gave up on an agent program.
struct AgentFailure {
    enum class Kind : std::uint8_t { Capacity, Closed, Limit, Protocol } kind = Kind::Protocol;
    std::string error;         // the error's name
    std::int64_t observed = 0; // bytes, where a limit was passed
};

// What the store's rows need of a running agent program. Terminals have none.
struct AgentState {
    TurnTracker tracker;
    bool holdsDeliveries = false; // messages of other agents wait until it can take them
    bool queuedWork = false;      // tasks wait in the queue: set by whoever adds one, cleared when they are sent
    bool unqualified = false;     // a version that wasn't checked against the protocol
    std::optional<AgentFailure> failure;
};

// An agent whose budget is used up gets no more input, and the time of its grant stands still.
struct BudgetHold {
    bool inForce = false;
    std::optional<AttentionKey> question; // asks the person for more; still open
    std::optional<std::int64_t> since;    // monotonic nanoseconds
    std::int64_t sinceSeconds = 0;        // since 1970; 0 when a daemon before this one began the hold
};

// The durable side of a live session: what the store's rows about it are written from. The live session owns one and
// keeps it in step with the store: what a transaction changed is put here once it has been committed.
struct SessionSlot {
    core::SessionTarget target;
    ProviderKind provider = ProviderKind::Terminal;
    std::uint64_t generation = 0;  // tells this run's live terminal from an earlier one
    std::int64_t lastSequence = 0; // of its events, as in `sessions.cursor`
    Correlation correlation;       // of the command that it serves
    std::string account;           // that the agent is signed in with; may be empty

    std::optional<AgentState> agent;
    BudgetHold budget;

    // Notes tell the agent above of what happens here.
    bool hasParent = false;
    bool parentKnowsEnd = false;

    // How it came to its end, the first that applies: see `exitReason`.
    bool launchFailed = false;
    bool killRequested = false;
    bool stopRequested = false;
    bool ended = false; // and that is stored

    bool isAgent() const { return provider != ProviderKind::Terminal; }
};

} // namespace korvo::host
