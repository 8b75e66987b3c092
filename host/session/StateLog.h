#pragma once

#include "host/session/SessionTransitions.h"

// Every change of a session's state is written down: the latest 128 of each session in the store, all of them in the
// host's log.
namespace korvo::host {

struct StateChange {
    SessionId session;
    core::IncarnationId incarnation;
    std::uint64_t sequence = 0;
    SessionActivity from = SessionActivity::Starting;
    SessionActivity to = SessionActivity::Starting;
    SessionCause cause = SessionCause::IncarnationStarted;
    std::optional<std::uint64_t> record; // the agent's record that told of it
    std::int64_t at = 0;                 // milliseconds since 1970
};

constexpr auto members(Record<StateChange>)
{
    return record(required("session", &StateChange::session), required("incarnation", &StateChange::incarnation),
                  required("state_seq", &StateChange::sequence, quotedWhenLarge),
                  required("from", &StateChange::from), required("to", &StateChange::to),
                  required("cause_event", &StateChange::cause),
                  required("provider_record_ref", &StateChange::record, quotedWhenLarge),
                  required("timestamp_ms", &StateChange::at));
}

inline constexpr std::uint64_t keptStateChanges = 128;

// Stores the change, and logs it once the transaction is committed.
Outcome writeStateChange(Store& store, const StateChange& change);

// Logs a cause that didn't fit, likewise.
Outcome logRefusedChange(Store& store, const StateChange& change);

// Oldest first.
Result<std::vector<StateChange>> readStateLog(Store& store, const SessionId& session, Arena& arena);

} // namespace korvo::host
