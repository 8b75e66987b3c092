#pragma once

#include "core/protocol/SessionParts.h"
#include "host/session/StoredDigest.h"

#include "core/SessionTarget.h"

#include <string_view>
#include <vector>

namespace korvo {
class Arena;
class Store;
}

// What every session is doing, as its one stored record says. Nothing sets the record directly: it moves by causes
// (SessionTransitions.h).
namespace korvo::host {

using namespace protocol;


// Word that a turn has finished, kept back until the session is idle: its sub-agents may still be at work.
struct PendingFinish {
    AttentionKey key;
    std::int64_t sequence = 0;
    bool person = false;                  // the person is told
    std::optional<std::string_view> note; // the agent above is told, under this id
};

constexpr auto members(Record<PendingFinish>)
{
    return record(required("key", &PendingFinish::key), required("sequence", &PendingFinish::sequence),
                  required("person", &PendingFinish::person), optional("note", &PendingFinish::note));
}

struct SessionFacts {
    bool turnActive = false;
    bool wakeActive = false; // the agent works on its own after a turn's end
    bool working = false;
    bool retry = false;
    bool stopping = false;
    bool interrupting = false;
    bool uncertain = false;
    bool ended = false;
    std::optional<TurnOutcome> outcome;
    std::vector<AttentionRequest> requests;
    std::vector<SessionChild> children;
};

constexpr auto members(Record<SessionFacts>)
{
    return record(optional("turn_active", &SessionFacts::turnActive),
                  optional("wake_active", &SessionFacts::wakeActive), optional("working", &SessionFacts::working),
                  optional("retry", &SessionFacts::retry), optional("stopping", &SessionFacts::stopping),
                  optional("interrupting", &SessionFacts::interrupting),
                  optional("uncertain", &SessionFacts::uncertain), optional("ended", &SessionFacts::ended),
                  optional("outcome", &SessionFacts::outcome), optional("requests", &SessionFacts::requests),
                  optional("children", &SessionFacts::children));
}

// The texts in it lie in the arena that it was read with.
struct SessionState {
    std::optional<PendingFinish> pendingFinish;
    core::IncarnationId incarnation;
    std::int64_t startedAt = 0; // milliseconds since 1970; 0 before the first change
    std::uint64_t sequence = 0; // counts the changes
    SessionFacts facts;
};

constexpr auto members(Record<SessionState>)
{
    return record(optional("pending_finish", &SessionState::pendingFinish),
                  required("incarnation", &SessionState::incarnation), optional("started_at", &SessionState::startedAt),
                  optional("state_seq", &SessionState::sequence, quotedWhenLarge),
                  optional("facts", &SessionState::facts));
}

SessionActivity activityOf(const SessionFacts& facts);

Result<std::optional<SessionState>> readSessionState(Store& store, const SessionId& session, Arena& arena);
Outcome writeSessionState(Store& store, const SessionId& session, const SessionState& state);

// What clients are told of one run. `ended` is what its row says: without a record of this run, the activity is "ended"
// or, for one that should be running, "uncertain".
struct SessionStatus {
    SessionActivity activity = SessionActivity::Uncertain;
    std::uint64_t sequence = 0;
    std::optional<AttentionRequest> request; // the first that waits
    std::vector<SessionChild> children;
    std::optional<TurnOutcome> outcome; // while idle
};

Result<SessionStatus> readSessionStatus(Store& store, const core::SessionTarget& target, bool ended, Arena& arena);

} // namespace korvo::host
