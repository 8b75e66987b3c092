/*
 * Moves one session's state by one cause. `stepSessionState` loads the state, or makes a new one
 * for an unknown session or a new run, and `stepKnownState` looks up the cause in a table whose
 * rows give the activities it fits and a function that edits the facts. An accepted cause then
 * settles any kept finish, and writes the state, the overview's revision and the log entry, in
 * that order. A refused one is only logged. All of it belongs in the caller's write transaction,
 * so that a failure midway can undo the earlier writes.
 */
#include "host/session/StateStep.h"

#include "base/JsonRecord.h"
#include "host/session/Attention.h"
#include "host/session/ParentNotes.h"
#include "host/session/StateLog.h"
#include "host/store/Meta.h"

#include <cassert>

namespace korvo::host {
namespace {

constexpr Sql touchOverview = "/* overview */ UPDATE overview_clock SET revision=revision+1 WHERE id=1";

using Activities = std::uint16_t;

// An activity with value n becomes bit n, so a set is tested with a single `&`.
constexpr Activities during(std::initializer_list<SessionActivity> activities)
{
    Activities set = 0;
    for (const SessionActivity activity : activities)
        set = static_cast<Activities>(set | 1u << static_cast<unsigned>(activity));
    return set;
}

using enum SessionActivity;
// An uncertain session may or may not have an open turn, and one waiting for input may have none
// either. The causes that use this set therefore check `turnActive` as well.
constexpr Activities openTurn = during({Working, WaitingInput, Retrying, Stopping, SessionActivity::Uncertain});
constexpr Activities anyButEnded = during({Starting, Working, WaitingInput, WaitingSubagents, Retrying, Stopping, Idle,
                                           SessionActivity::Uncertain});

constexpr std::size_t longestName = 512;

// Accepts 1 to 512 bytes.
bool isName(std::string_view text)
{
    return !text.empty() && text.size() <= longestName;
}

auto find(std::vector<AttentionRequest>& requests, const AttentionRequest& request)
{
    return std::ranges::find_if(requests, [&](const auto& listed) { return isSameRequest(listed, request); });
}

auto find(std::vector<SessionChild>& children, const SessionChild& child)
{
    return std::ranges::find_if(children, [&](const auto& listed) { return isSameChild(listed, child); });
}

// Gives false when nothing matches, which makes the resolving or ending of an unlisted entry a
// refused cause. The overloads of `find` compare identity, not all members.
template <class Entry>
bool remove(std::vector<Entry>& list, const Entry& entry)
{
    const auto place = find(list, entry);
    if (place == list.end())
        return false;
    list.erase(place);
    return true;
}

// Refused when the facts are already sure and show a turn that is open or over. Otherwise the
// doubt goes, and a running turn takes precedence over an outcome. `wakeActive` isn't touched, so
// an uncertain session with a wake on is working after its turn is confirmed as finished.
bool confirm(SessionFacts& facts, const CauseEvent& event)
{
    if (!facts.uncertain && (facts.outcome || facts.turnActive))
        return false;
    facts.uncertain = false;
    if (event.turnRunning) {
        facts.turnActive = facts.working = true;
        facts.retry = false;
    } else if (event.outcome) {
        facts.turnActive = facts.working = facts.retry = facts.interrupting = false;
        facts.outcome = event.outcome;
    }
    return true;
}

// What a cause makes of the facts, by the activities in which it can happen. A change that gives false has changed
// nothing: the cause contradicts the facts.
struct Transition {
    SessionCause cause;
    Activities from;
    bool (*change)(SessionFacts& facts, const CauseEvent& event);
};

using Facts = SessionFacts;
using Event = CauseEvent;

// The rows must follow the order of `SessionCause`, because `transitionFor` uses the cause as an
// index. The activity is only a summary of the facts, so passing a row's set is not enough: the
// function still checks the facts it depends on.
constexpr std::array transitions = {
    Transition{SessionCause::IncarnationStarted, during({Starting}), [](Facts&, const Event&) { return true; }},
    Transition{SessionCause::TurnStarted,
               during({Starting, Working, Idle, WaitingInput, WaitingSubagents, SessionActivity::Uncertain}),
               [](Facts& facts, const Event&) {
                   // The assignment runs only if no turn is open, and its value, true, is the
                   // result. Working is in the set because a wake also counts as working, without
                   // an open turn.
                   return !facts.turnActive && (facts.turnActive = facts.working = true);
               }},
    Transition{SessionCause::WakeStarted, anyButEnded,
               [](Facts& facts, const Event&) {
                   // `outcome` shows that a turn has ended before. It survives the start of the
                   // next turn, so `turnActive` has to be checked too.
                   return !facts.wakeActive && !facts.turnActive && facts.outcome && (facts.wakeActive = true);
               }},
    Transition{SessionCause::WakeEnded, anyButEnded,
               [](Facts& facts, const Event&) { return std::exchange(facts.wakeActive, false); }},
    Transition{SessionCause::TurnEnded, openTurn,
               [](Facts& facts, const Event& event) {
                   assert(event.outcome);
                   // For example, a session that works on a wake alone has no turn to end.
                   if (!facts.turnActive)
                       return false;
                   // Requests, children, `wakeActive` and `stopping` stay as they are. That is why
                   // a turn that ends with a child still listed leads to waiting_subagents and not
                   // to idle.
                   facts.turnActive = facts.working = facts.retry = facts.interrupting = false;
                   facts.outcome = event.outcome;
                   return true;
               }},
    Transition{SessionCause::RequestOpened, anyButEnded,
               [](Facts& facts, const Event& event) {
                   const AttentionRequest& request = event.request;
                   // Both names are checked before anything is added, and a request that is
                   // already listed is refused, so the list holds no duplicates.
                   if (!isName(request.id) || !isName(request.sourceId) ||
                       find(facts.requests, request) != facts.requests.end())
                       return false;
                   facts.requests.push_back(request);
                   return true;
               }},
    Transition{SessionCause::RequestResolved, during({WaitingInput, SessionActivity::Uncertain}),
               [](Facts& facts, const Event& event) { return remove(facts.requests, event.request); }},
    Transition{SessionCause::ChildStarted, anyButEnded,
               [](Facts& facts, const Event& event) {
                   const SessionChild& child = event.child;
                   // The name is needed here alone; later causes find the child by kind, host and
                   // id.
                   if (!isName(child.id) || !isName(child.name) || !isName(child.host) ||
                       find(facts.children, child) != facts.children.end())
                       return false;
                   facts.children.push_back(child);
                   return true;
               }},
    Transition{SessionCause::ChildEnded, anyButEnded,
               [](Facts& facts, const Event& event) { return remove(facts.children, event.child); }},
    Transition{SessionCause::ChildUncertainty, anyButEnded,
               [](Facts& facts, const Event& event) {
                   const auto listed = find(facts.children, event.child);
                   // Repeating what is already known counts as no change, so it is refused and the
                   // sequence stays.
                   if (listed == facts.children.end() || listed->uncertain == event.child.uncertain)
                       return false;
                   listed->uncertain = event.child.uncertain;
                   return true;
               }},
    Transition{SessionCause::RetryStarted, openTurn,
               [](Facts& facts, const Event&) {
                   if (!facts.turnActive || facts.retry)
                       return false;
                   // `retry` and `working` change places here and again in RetryEnded, while the
                   // turn stays open throughout.
                   facts.retry = true;
                   facts.working = false;
                   return true;
               }},
    Transition{SessionCause::RetryEnded, openTurn,
               [](Facts& facts, const Event&) {
                   if (!facts.turnActive || !facts.retry)
                       return false;
                   facts.retry = false;
                   facts.working = true;
                   return true;
               }},
    Transition{SessionCause::StopRequested, anyButEnded,
               [](Facts& facts, const Event&) { return !std::exchange(facts.stopping, true); }},
    Transition{SessionCause::InterruptRequested, openTurn,
               [](Facts& facts, const Event&) { return facts.turnActive && !std::exchange(facts.interrupting, true); }},
    Transition{SessionCause::ProcessExited, anyButEnded,
               [](Facts& facts, const Event&) {
                   // The right side is built before it is assigned, so `facts.outcome` is still
                   // the old one. Everything else is reset, including open requests, listed
                   // children and any doubt.
                   facts = {.ended = true, .outcome = facts.outcome, .requests = {}, .children = {}};
                   return true;
               }},
    Transition{SessionCause::HostRestarted, anyButEnded,
               [](Facts& facts, const Event&) { return facts.uncertain = true; }},
    Transition{SessionCause::ProviderConfirmed,
               during({SessionActivity::Uncertain, Starting, WaitingSubagents, WaitingInput}), &confirm},
};

constexpr const Transition& transitionFor(SessionCause cause)
{
    return transitions[static_cast<std::size_t>(cause)];
}
static_assert(std::ranges::all_of(transitions, [](const auto& row) { return &row == &transitionFor(row.cause); }),
              "each cause finds its row by its number");

std::string idleAttentionKey(const AttentionKey& key)
{
    return "idle-attention/" + key.text();
}

// Tells the person, the parent, or both, as the finish asks. If it told either, it also stores the
// finish under its own key; if it asks for neither, nothing is written.
Outcome deliver(const StepContext& context, const core::SessionTarget& target, const PendingFinish& finish)
{
    if (finish.person)
        TRY(insertAttention(context.store, target, AttentionTopic::Finished, finish.key, finish.sequence));
    if (finish.note)
        TRY(keepParentNote(context.store, target.session, NoteKind::Finished, *finish.note));
    if (finish.person || finish.note)
        TRY(writeMetaText(context.store, idleAttentionKey(finish.key), TRY(json::toText(finish))));
    return {};
}

// A session that became idle says so, if its turn finished well. Word of a turn that something overtook is dropped.
Outcome settlePendingFinish(const StepContext& context, const core::SessionTarget& target, SessionState& state,
                            SessionCause cause)
{
    if (!state.pendingFinish)
        return {};
    // The facts already include the cause, so this is the activity after it. Any cause that leaves
    // the session idle can settle the finish, such as the end of its last child.
    const bool idle = activityOf(state.facts) == SessionActivity::Idle;
    if (idle && state.facts.outcome == TurnOutcome::Finished)
        TRY(deliver(context, target, *state.pendingFinish));
    // An idle session drops the finish even when the turn failed and nothing was delivered. Other
    // causes leave it waiting, for instance when one of two children ends.
    if (idle || cause == SessionCause::ProcessExited || cause == SessionCause::TurnStarted)
        state.pendingFinish.reset();
    return {};
}

} // namespace

bool isSameRequest(const AttentionRequest& one, const AttentionRequest& other)
{
    return one.kind == other.kind && one.source == other.source && one.sourceHost == other.sourceHost &&
           one.sourceId == other.sourceId && one.id == other.id;
}

// The name and `uncertain` don't count. ChildUncertainty relies on this to find the listed child
// whose doubt it changes.
bool isSameChild(const SessionChild& one, const SessionChild& other)
{
    return one.kind == other.kind && one.host == other.host && one.id == other.id;
}

// Gives true if the cause was accepted and written, false if it was refused. `state` is edited in
// place, and after an error it may differ from what is stored, so the caller must not go on using
// it.
Result<bool> stepKnownState(const StepContext& context, const core::SessionTarget& target, SessionState& state,
                            const CauseEvent& event)
{
    assert(context.store.inTransaction());
    // A `startedAt` of 0 means not yet set, so a time of 0 could not be told from none.
    if (context.now < 1)
        return Error::ClockFailed;
    const Transition& transition = transitionFor(event.cause);
    const SessionActivity from = activityOf(state.facts);
    // Filled in before the facts change. A refusal logs it as it stands, with equal activities and
    // the sequence that wasn't raised.
    StateChange change{.session = target.session,
                       .incarnation = target.incarnation,
                       .sequence = state.sequence,
                       .from = from,
                       .to = from,
                       .cause = event.cause,
                       .record = context.record,
                       .at = context.now};
    // The set is tested first, so a cause that doesn't fit the activity never reaches the function
    // that edits the facts.
    if ((transition.from & during({from})) == 0 || !transition.change(state.facts, event)) {
        TRY(logRefusedChange(context.store, change));
        return false;
    }

    // Nothing has been written yet, so the stored state stays as it was when the sequence is at
    // its largest value.
    if (__builtin_add_overflow(state.sequence, 1, &state.sequence))
        return Error::Overflow;
    // The first accepted cause sets the time; later ones keep it.
    if (state.startedAt == 0)
        state.startedAt = context.now;
    // Must come before the state is written. Otherwise a delivered or dropped finish would stay in
    // the store and could be told again.
    TRY(settlePendingFinish(context, target, state, event.cause));
    TRY(writeSessionState(context.store, target.session, state));
    TRY(context.store.execute(touchOverview));
    change.sequence = state.sequence;
    // Can equal `from`: a child that starts during a turn is logged as working to working, with a
    // new sequence.
    change.to = activityOf(state.facts);
    TRY(writeStateChange(context.store, change));
    return true;
}

// Gives the new state for the caller to pass on to the sessions above, or nothing if the cause was
// refused.
Result<std::optional<SessionState>> stepSessionState(const StepContext& context, const core::SessionTarget& target,
                                                     const CauseEvent& event)
{
    auto state = TRY(readSessionState(context.store, target.session, context.arena));
    const bool starts = event.cause == SessionCause::IncarnationStarted;
    // A start leaves the facts certain, so it finds the activity Starting that its row demands.
    // Any other first cause is judged against an uncertain session.
    if (!state) {
        // Somebody saw it do something before anybody saw it start.
        state = SessionState{.incarnation = target.incarnation, .facts = {.uncertain = !starts}};
    } else if (state->incarnation != target.incarnation) {
        // News of a run that isn't the stored one. It is logged with the stored sequence, as ended
        // to ended, and leaves the stored run alone.
        if (!starts) {
            TRY(logRefusedChange(context.store,
                                 {target.session, target.incarnation, state->sequence, SessionActivity::Ended,
                                  SessionActivity::Ended, event.cause, context.record, context.now}));
            return std::optional<SessionState>();
        }
        // The new run takes over nothing but the sequence; old facts and a kept finish are gone.
        // Going on from 1 to 2 keeps its log entries from overwriting those of earlier runs, since
        // their keys hold no incarnation.
        state = SessionState{.incarnation = target.incarnation, .sequence = state->sequence};
    }
    // A refused first cause leaves the store without a state: RetryEnded for an unknown session
    // finds no open turn, and the state made above is thrown away.
    if (!TRY(stepKnownState(context, target, *state, event)))
        return std::optional<SessionState>();
    return state;
}

} // namespace korvo::host
