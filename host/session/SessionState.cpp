/*
 * Stores one JSON record for each session and derives from its facts the single activity that
 * clients see. Several facts can hold at once, so `activityOf` ranks them. `readSessionStatus`
 * relies on a record only if it belongs to the run that was asked about. What is read points into
 * the caller's arena, which has to outlive it.
 */
#include "host/session/SessionState.h"

#include "base/Arena.h"
#include "base/JsonRecord.h"
#include "host/store/Meta.h"

#include <fmt/format.h>

namespace korvo::host {
namespace {

constexpr std::size_t longestState = 2'101'248;

std::string stateKey(const SessionId& session)
{
    return "session-state/v1/" + session.text();
}

} // namespace

// The first match wins, so the order is the rule: a session that works but has an open request is
// `WaitingInput`, and one uncertain child makes it `Uncertain` even while it works. With no facts
// at all it is `Starting`.
SessionActivity activityOf(const SessionFacts& facts)
{
    if (facts.ended)
        return SessionActivity::Ended;
    if (facts.uncertain || std::ranges::any_of(facts.children, &SessionChild::uncertain))
        return SessionActivity::Uncertain;
    if (!facts.requests.empty())
        return SessionActivity::WaitingInput;
    if (facts.stopping || facts.interrupting)
        return SessionActivity::Stopping;
    if (facts.working || facts.wakeActive)
        return SessionActivity::Working;
    if (facts.retry)
        return SessionActivity::Retrying;
    if (!facts.children.empty())
        return SessionActivity::WaitingSubagents;
    return facts.outcome ? SessionActivity::Idle : SessionActivity::Starting;
}

Result<std::optional<SessionState>> readSessionState(Store& store, const SessionId& session, Arena& arena)
{
    const auto stored = TRY(readMetaText(store, stateKey(session)));
    if (!stored)
        return std::optional<SessionState>();
    // An agent may have named something in bytes that are no UTF-8.
    const json::ReadOptions options{.accept = Accept::EnumerationNumbers | Accept::BytesAsText};
    // Copied into the arena first, since `stored` is gone after the return while the state's texts
    // must last.
    return std::optional(TRY(json::read<SessionState>(TRY(arena.copy(*stored)), arena, options)));
}

Outcome writeSessionState(Store& store, const SessionId& session, const SessionState& state)
{
    // A state beyond the limit fails before anything is written, so the earlier record stays.
    return writeMetaText(store, stateKey(session), TRY(json::toText(state, {.limit = longestState})));
}

Result<SessionStatus> readSessionStatus(Store& store, const core::SessionTarget& target, bool ended, Arena& arena)
{
    auto state = TRY(readSessionState(store, target.session, arena));
    // A record left by another run of the same session counts as none.
    if (!state || state->incarnation != target.incarnation)
        return SessionStatus{.activity = ended ? SessionActivity::Ended : SessionActivity::Uncertain};

    SessionStatus status{.activity = activityOf(state->facts), .sequence = state->sequence};
    if (!state->facts.requests.empty())
        status.request = state->facts.requests.front();
    if (status.activity == SessionActivity::Idle)
        status.outcome = state->facts.outcome;
    // Moved only now, as `activityOf` needed the children above.
    status.children = std::move(state->facts.children);
    return status;
}

} // namespace korvo::host
