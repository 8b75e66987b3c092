/*
 * Compares the turn tracker before and after a piece of output and turns the difference into
 * causes for the session's state. `causesOf` only computes, using the facts already stored to
 * leave out what the state knows; `applyTurnChange` reads those facts and applies the causes one
 * by one. Their order matters, as each cause meets the state that the one before it left.
 */
#include "host/session/TurnCauses.h"

#include "base/Arena.h"
#include "host/session/StateStep.h"

#include <cassert>

namespace korvo::host {
namespace {

TurnOutcome outcomeOf(TurnPhase phase)
{
    assert(hasEnded(phase));
    switch (phase) {
    case TurnPhase::Failed:
        return TurnOutcome::Failed;
    case TurnPhase::Interrupted:
        return TurnOutcome::Interrupted;
    default:
        return TurnOutcome::Finished;
    }
}

// The state's requests carry no tracker key, so the request is first matched with one in the
// change, whose key is then looked up among the open slots.
bool isTracked(const TurnChange& change, const AttentionRequest& request)
{
    return std::ranges::any_of(change.requests, [&](const TrackedRequest& known) {
        return isSameRequest(known.request, request) && change.after.tracks(known.key);
    });
}

// With no slot taken, every request has gone, even one that the change doesn't list. Otherwise
// only a listed one can have gone: if 7 and 8 are listed and only 8 is still pending, 7 has gone,
// and an unlisted one stays.
bool hasGone(const TurnChange& change, const AttentionRequest& request)
{
    if (std::ranges::none_of(change.after.pending, [](const auto& slot) { return slot.has_value(); }))
        return true;
    return !isTracked(change, request) && std::ranges::any_of(change.requests, [&](const TrackedRequest& known) {
        return isSameRequest(known.request, request);
    });
}

void addRequests(std::vector<CauseEvent>& causes, const TurnChange& change, const SessionFacts& facts)
{
    for (const AttentionRequest& request : facts.requests)
        if (request.source != RequestSourceKind::KorvoChild && hasGone(change, request))
            causes.push_back({.cause = SessionCause::RequestResolved, .request = request});
    for (const TrackedRequest& known : change.requests)
        if (change.after.tracks(known.key) && !change.before.tracks(known.key))
            causes.push_back({.cause = SessionCause::RequestOpened, .request = known.request});
}

} // namespace

std::vector<CauseEvent> causesOf(const TurnChange& change, const SessionFacts& facts)
{
    // Binds by position, so a field added to or moved in `TurnChange` has to be followed here.
    const auto& [before, after, requests, providerWait, output] = change;
    const bool newTurn = after.turn != before.turn;
    // A new turn that has already ended counts too, so one piece of output can give both
    // `TurnStarted` and `TurnEnded`. The same ended turn seen again gives neither.
    const bool ends = hasEnded(after.phase) && (newTurn || !hasEnded(before.phase));

    std::vector<CauseEvent> causes;
    if (before.wake && !after.wake)
        causes.push_back({.cause = SessionCause::WakeEnded});
    if (newTurn)
        causes.push_back({.cause = SessionCause::TurnStarted});
    addRequests(causes, change, facts);
    // The stored `retry` keeps a repeated wait from starting a second retry. A turn that has ended
    // gets no retry cause.
    if (!hasEnded(after.phase)) {
        if (providerWait && !facts.retry)
            causes.push_back({.cause = SessionCause::RetryStarted});
        else if (output && !providerWait && facts.retry)
            causes.push_back({.cause = SessionCause::RetryEnded});
    }
    if (ends)
        causes.push_back({.cause = SessionCause::TurnEnded, .outcome = outcomeOf(after.phase)});
    // A doubt that came with a restart of the host ends with the turn that it was about.
    if (facts.uncertain && before.phase == TurnPhase::Uncertain)
        if (const auto confirmation = confirmationOf(after.phase))
            causes.push_back(*confirmation);
    // Comes last, because a wake follows the end of its turn; the end of a wake is told first,
    // ahead of a new turn.
    if (after.wake && !before.wake)
        causes.push_back({.cause = SessionCause::WakeStarted});
    return causes;
}

std::optional<CauseEvent> confirmationOf(TurnPhase phase)
{
    if (phase == TurnPhase::Uncertain)
        return std::nullopt;
    // `outcome` is set only for an ended phase; for a running one `turnRunning` is true and there
    // is none.
    CauseEvent confirmation{.cause = SessionCause::ProviderConfirmed, .turnRunning = !hasEnded(phase)};
    if (hasEnded(phase))
        confirmation.outcome = outcomeOf(phase);
    return confirmation;
}

Outcome applyTurnChange(Store& store, const core::SessionTarget& target, const TurnChange& change, std::int64_t now,
                        std::optional<std::uint64_t> record)
{
    Arena arena;
    const auto state = TRY(readSessionState(store, target.session, arena));
    const SessionFacts none;
    // Facts of another run of the session don't count: the causes are then worked out as if
    // nothing were known.
    const bool known = state && state->incarnation == target.incarnation;
    // The list is made once, from the facts before the first cause. A failure ends the loop with
    // earlier causes already passed on.
    for (const CauseEvent& cause : causesOf(change, known ? state->facts : none))
        TRY(applySessionEvent(store, target, cause, now, record));
    return {};
}

} // namespace korvo::host
