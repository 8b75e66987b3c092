#pragma once

#include "host/session/SessionState.h"

// How a session's state moves. Whoever learns something about a session reports it as a cause, in the transaction that
// records the fact itself:
//
//     TRY(applySessionEvent(store, target, {.cause = SessionCause::TurnEnded, .outcome = TurnOutcome::Finished}, now));
//
// The state, its log, the attention and the states of all sessions above change together or not at all. A cause that
// doesn't fit what the session is doing changes nothing but is logged, and is no error. `now` is in milliseconds since
// 1970.
namespace korvo::host {

enum class SessionCause : std::uint8_t {
    IncarnationStarted, // start or resume wrote the session's row
    TurnStarted,
    WakeStarted, // the agent works on its own after a turn's end
    WakeEnded,
    TurnEnded,
    RequestOpened,
    RequestResolved,
    ChildStarted,
    ChildEnded,
    ChildUncertainty,
    RetryStarted, // the agent waits for its provider
    RetryEnded,
    StopRequested,
    InterruptRequested, // and it has reached the agent
    ProcessExited,
    HostRestarted,    // nobody saw what the agent did meanwhile
    ProviderConfirmed // the agent has said what it is doing
};

constexpr auto names(Enumeration<SessionCause>)
{
    return enumeration<SessionCause>({{"incarnation_started", SessionCause::IncarnationStarted},
                                      {"turn_started", SessionCause::TurnStarted},
                                      {"wake_started", SessionCause::WakeStarted},
                                      {"wake_ended", SessionCause::WakeEnded},
                                      {"turn_ended", SessionCause::TurnEnded},
                                      {"request_opened", SessionCause::RequestOpened},
                                      {"request_resolved", SessionCause::RequestResolved},
                                      {"child_started", SessionCause::ChildStarted},
                                      {"child_ended", SessionCause::ChildEnded},
                                      {"child_uncertainty", SessionCause::ChildUncertainty},
                                      {"retry_started", SessionCause::RetryStarted},
                                      {"retry_ended", SessionCause::RetryEnded},
                                      {"stop_requested", SessionCause::StopRequested},
                                      {"interrupt_requested", SessionCause::InterruptRequested},
                                      {"process_exited", SessionCause::ProcessExited},
                                      {"host_restarted", SessionCause::HostRestarted},
                                      {"provider_confirmed", SessionCause::ProviderConfirmed}});
}

struct CauseEvent {
    SessionCause cause;
    std::optional<TurnOutcome> outcome = {}; // TurnEnded; ProviderConfirmed when a turn is over
    bool turnRunning = false;                // ProviderConfirmed when one is open
    AttentionRequest request = {};           // RequestOpened, RequestResolved
    SessionChild child = {};                 // the causes of children; only ChildStarted needs its name and time
};

// One cause, for the session and for those above it that it concerns. `record` is the number of the agent's record that
// told of it. Only within a write transaction.
Outcome applySessionEvent(Store& store, const core::SessionTarget& target, const CauseEvent& event, std::int64_t now,
                          std::optional<std::uint64_t> record = {});

// Keeps word of a finished turn until the session is idle. Goes before that turn's TurnEnded, in the same transaction.
Outcome keepPendingFinish(Store& store, const core::SessionTarget& target, const PendingFinish& finish);

} // namespace korvo::host
