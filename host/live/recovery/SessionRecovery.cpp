/*
 * Takes agents that outlived the last daemon back into the live sessions and stores the end of the
 * rest. `recoverRunningSessions` reads the runs stored as starting or running, claims their
 * guardians in batches, and then deals with strays, interrupted turns and orphaned children, in
 * that order. `settle` carries one run a step further with each call; a run that isn't settled in
 * time moves to `silent_`, and a timer calls `askAgain` for those while the host serves. Damage to
 * one session is logged and ends that one, while other storage trouble stops the start.
 */
#include "host/live/recovery/SessionRecovery.h"

#include "base/Hash.h"
#include "host/ingest/AgentReports.h"
#include "host/ingest/InterruptedTurns.h"
#include "host/ingest/TurnMoves.h"
#include "host/live/InputDelivery.h"
#include "host/live/delivery/AskedControls.h"
#include "host/live/input/PrepareInput.h"
#include "host/live/output/AgentOutputReader.h"
#include "host/live/output/StorageTrouble.h"
#include "host/live/recovery/AdoptedRuntime.h"
#include "host/live/recovery/OrphanedChildren.h"
#include "host/request/HostEvent.h"
#include "host/session/Attention.h"
#include "host/session/QueuedTasks.h"
#include "host/session/RuntimeSync.h"
#include "host/session/SessionEnd.h"
#include "host/session/TurnCauses.h"

#include <poll.h>

namespace korvo::host {
namespace {

// 100 runs are claimed as 32, 32, 32 and 4, so if no guardian answers, the start is held up for
// about 4 times `patience`, which is 8 seconds.
constexpr std::size_t mostAtOnce = 32;
constexpr std::int64_t patience = seconds(2); // for so many
constexpr std::int64_t pause = milliseconds(250);
constexpr int moment = 10; // milliseconds

constexpr std::string_view gapLabel = "korvo-provider-stream-gap-v1";
constexpr std::string_view doubtLabel = "korvo-provider-turn-doubt-v1";
constexpr std::string_view gapNotice = "Some provider output may have been lost while the host was disconnected.";

constexpr Sql selectRuns =
    "SELECT id,incarnation,cursor,provider FROM sessions WHERE state IN ('starting','running')";
constexpr Sql endDamaged = "/* overview */ UPDATE sessions SET state='ended',exit_status=NULL WHERE id=?";

// Damage is one session's own.
bool concernsAll(Error error)
{
    return isStorageTrouble(error) && error != Error::CorruptStorage;
}

// At the start the loop has no time of its own yet.
Result<Moment> present(const LiveServices& live)
{
    return Moment{.monotonic = live.clock.monotonicNanoseconds(), .milliseconds = TRY(live.clock.unixMilliseconds())};
}

void logDamage(Error error)
{
    logHostEvent({.kind = HostEventKind::providerFailure,
                  .operation = Method::SessionResume,
                  .failure = errorCategory(error)});
}

// Until one of the guardians says something, or for a moment.
template <class Runs>
void waitForNews(const Runs& runs)
{
    // With no socket to watch this is a plain sleep of 10 ms. What `poll` returns doesn't matter,
    // since the caller advances the open claims again anyway.
    std::vector<pollfd> awaited;
    for (const auto& run : runs)
        if (run.claim.socket() >= 0)
            awaited.push_back({.fd = run.claim.socket(), .events = POLLIN, .revents = 0});
    ::poll(awaited.data(), awaited.size(), moment);
}

AttentionKey missedKey(const core::SessionTarget& target)
{
    // Made from the run alone, so a later start computes the same key: it adds no second notice,
    // and `restore` can withdraw the one from before.
    return {digest<Sha256>("guardian-unavailable/", target.incarnation.text())};
}

// The last daemon may have been killed while one of them was being started, which for a moment looks like damage.
Result<std::vector<core::IncarnationId>> listGuardians(Clock& clock)
{
    const std::int64_t until = clock.monotonicNanoseconds() + patience;
    for (;;) {
        auto guardians = korvo_host_guardian_list();
        if (guardians || clock.monotonicNanoseconds() >= until)
            return guardians;
        ::poll(nullptr, 0, moment);
    }
}

} // namespace

// The timer's callback holds `this`, so the object has to stay where it is for as long as the
// timer may fire.
SessionRecovery::SessionRecovery(LiveSessions& sessions)
    : sessions_(sessions), again_(sessions.services().loop.timer([this] { askAgain(); }))
{
}

Outcome SessionRecovery::recoverRunningSessions()
{
    // Raised before it's read, so that the claims built by `readRuns` carry the epoch of this
    // start.
    TRY(bumpProviderAuthorityEpoch(live().store));
    Runs runs = TRY(readRuns(TRY(readProviderAuthorityEpoch(live().store))));
    std::vector<core::IncarnationId> strays = TRY(listGuardians(live().clock));
    // Has to come before the claims, which move the runs out of `runs`. What remains are guardians
    // that no readable session owns.
    for (const Run& run : runs)
        std::erase(strays, run.target.incarnation);

    for (std::size_t begin = 0; begin < runs.size(); begin += mostAtOnce)
        TRY(claim(std::span(runs).subspan(begin, std::min(mostAtOnce, runs.size() - begin))));
    hasStrays_ = !strays.empty();
    // This and `finish` look at `silent_`, which the claims above have filled, so that what
    // belongs to a silent run is neither cleared away nor retired.
    TRY(clearStrays());
    TRY(finish());
    // Needs the sessions that were taken back, as a parent that isn't live is judged by what is
    // stored of it.
    TRY(stopOrphanedChildAgents(sessions_));
    if (!silent_.empty())
        again_.at(live().clock.monotonicNanoseconds() + pause);
    return {};
}

Result<SessionRecovery::Runs> SessionRecovery::readRuns(std::uint64_t epoch)
{
    Runs runs;
    // Kept until the block has ended the query: the update changes `state`, by which the query
    // chooses its rows.
    std::vector<std::string> damaged;
    {
        auto rows = TRY(live().store.prepare(selectRuns));
        while (TRY(rows.step())) {
            const auto session = SessionId::fromHex(rows.columnText(0));
            const auto run = core::IncarnationId::fromHex(rows.columnText(1));
            const auto provider = valueNamed<ProviderKind>(rows.columnText(3));
            if (!session || !run || !provider || rows.columnInteger(2) < 0) {
                damaged.emplace_back(rows.columnText(0));
                continue;
            }
            runs.push_back({.target = {live().host, *session, *run},
                            .provider = *provider,
                            .cursor = rows.columnInteger(2),
                            .claim = {*run, epoch, guardianIncarnationKey(live().guardianSecret->bytes(), *run)}});
        }
    }
    for (const std::string& session : damaged) { // its agent is a stray then
        logDamage(Error::CorruptStorage);
        TRY(live().store.execute(endDamaged, session));
    }
    return runs;
}

// The guardians work at their answers at the same time.
Outcome SessionRecovery::claim(std::span<Run> few)
{
    // The runs are moved out of `few`, so the caller must not look at their contents afterwards.
    Runs open(std::make_move_iterator(few.begin()), std::make_move_iterator(few.end()));
    const std::int64_t until = live().clock.monotonicNanoseconds() + patience;
    for (;;) {
        Runs left;
        for (Run& run : open)
            if (!TRY(settle(run)))
                left.push_back(std::move(run));
        open = std::move(left);
        // A foreign claim isn't worth waiting for, but its run stays in `open` and is asked again
        // later. If 3 runs are left and all 3 are foreign, the wait ends at once instead of after
        // 2 seconds.
        const bool mayAnswer = std::ranges::any_of(open, [](const Run& run) { return !run.claim.isForeign(); });
        if (!mayAnswer || live().clock.monotonicNanoseconds() >= until)
            break;
        waitForNews(open);
    }
    for (Run& run : open) {
        // Comes before the move, so that `isMissed` goes along and `restore` knows later that
        // there is a notice to withdraw.
        TRY(tellMissed(run));
        silent_.push_back(std::move(run));
    }
    return {};
}

// Guardians without a session, and what is left of those that have ended.
Outcome SessionRecovery::clearStrays()
{
    for (const core::IncarnationId& run : TRY(korvo_host_ended_guardians())) {
        // A silent run may have ended by now, but `settle` has to store its end first; `recordEnd`
        // then forgets the guardian.
        const bool isAwaited =
            std::ranges::any_of(silent_, [&](const Run& silent) { return silent.target.incarnation == run; });
        if (!isAwaited && korvo_host_guardian_contain(run, guardianIncarnationKey(live().guardianSecret->bytes(), run)))
            if (const Outcome forgotten = korvo_host_guardian_forget(run); !forgotten)
                logDamage(forgotten.error());
    }
    return {};
}

// Once more is known of what still runs. Strays end with every agent that nobody has taken back, so those that are to be
// asked again come first.
Outcome SessionRecovery::finish()
{
    TRY(closeInterruptedTurns(live().ingestion, TRY(present(live()))));
    // Retiring waits until no run is silent, and happens once, although `askAgain` comes here
    // after each round that settled something.
    if (!hasStrays_ || !silent_.empty())
        return {};
    TRY(korvo_host_guardian_retire_unavailable());
    hasStrays_ = false;
    return {};
}

// True when its session lives again, or has ended.
Result<bool> SessionRecovery::settle(Run& run)
{
    // The claim was used up by `take`, so from here on the guardian's process is watched instead.
    // A reap that fails counts as ended, and the exit status stays unknown.
    if (run.refused != 0) {
        const auto ended = korvo_host_reap(run.refused);
        if (ended && !*ended)
            return false;
        TRY(recordEnd(run, std::nullopt));
        return true;
    }
    switch (run.claim.advance(live().clock.monotonicNanoseconds())) {
    case AgentClaim::State::Granted:
        return takeBack(run);
    case AgentClaim::State::Ended:
        TRY(recordEnd(run, run.claim.exit()));
        return true;
    default:
        return false;
    }
}

Result<bool> SessionRecovery::takeBack(Run& run)
{
    // Looked for before the claim is taken: without a free place the claim stays whole, and the
    // run can be asked for again.
    const auto place = sessions_.freePlace();
    if (!place)
        return false;
    auto agent = run.claim.take(*place);
    if (!agent)
        return false;
    auto session = restore(run, *agent);
    if (session) {
        (*session)->errorPlace = *place;
        sessions_.add(std::move(*session));
        live().sessionChanged(run.target);
        if (run.isMissed)
            live().attentionChanged(run.target);
        return true;
    }
    if (concernsAll(session.error()))
        return session.error();
    // Nobody could understand what the agent says next.
    logDamage(session.error());
    // From now on `settle` waits for this process to go and then records the end of the run.
    run.refused = agent->guardian;
    (void)korvo_host_guardian_abandon(agent->guardian).has_value(); // it may have ended by itself
    return false;
}

Result<std::unique_ptr<LiveSession>> SessionRecovery::restore(const Run& run, AdoptedAgent& agent)
{
    StoredRuntime stored = TRY(adoptProviderRuntime(live(), run.target));
    LiveSession& session = *stored.session;
    // Comes before the reader exists, so that doubt and gap are stored ahead of what the agent
    // says next. Without a stored position nobody can tell where the output was left: that counts
    // as a gap, and the reader begins at 0.
    TRY(confirm(session, !stored.position));
    if (run.isMissed)
        TRY(clearAttention(live().store, {AttentionResolution::Withdrawn}, missedKey(run.target)));

    session.guardian = agent.guardian;
    session.connection = std::move(agent.connection);
    session.output = std::make_unique<AgentOutputReader>(
        session.connection.get(),
        AgentOutputReader::Checkpoint{.position = stored.position.value_or(0), .begun = std::move(stored.begun)});
    // Without a snapshot the process isn't registered, but the agent is still taken back.
    if (const auto guardian = korvo_host_process_snapshot(agent.guardian))
        live().processes.add(guardian->identity, {run.target.session, run.target.incarnation});
    TRY(takeUpControls(live().store, session));
    // A setting was still waiting for its answer, and that wait is counted afresh from now.
    if (TRY(isBeingConfigured(session, live().store)))
        session.settingAnsweredBy = live().clock.monotonicNanoseconds() + inputPatience;
    return std::move(stored.session);
}

// Nobody knew what the agent was doing; now that is what it was doing before, and more may already lie on its socket.
Outcome SessionRecovery::confirm(LiveSession& session, bool hasGap)
{
    const Moment now = TRY(present(live()));
    if (session.runtime.hasUncertainPrompt) { // until the agent says something of it
        Arena arena;
        TRY(runIngestionTransaction(live().ingestion, session.ingested(), {.bytes = doubtLabel, .doubtsTurn = true}, now,
                                    arena));
    }
    // The loss takes the same way into the store as output of the agent, as a status record made
    // here.
    if (hasGap) {
        const ProviderRecord record{.provider = session.runtime.kind,
                                    .kind = ProviderRecordKind::Status,
                                    .sessionId = session.runtime.conversation,
                                    .scope = ProviderRecordScope::Session,
                                    .name = outputLostRecordName,
                                    .text = gapNotice};
        Arena arena;
        TRY(runIngestionTransaction(live().ingestion, session.ingested(), {.bytes = gapLabel, .records = {&record, 1}},
                                    now, arena));
    }
    Store& store = live().store;
    // State, restart and confirmation are committed together. The restart goes first, because the
    // confirmation is what settles the doubt that it brings; if the phase has none to give, tasks
    // held by the restart stay held.
    auto change = TRY(Transaction::begin(store));
    TRY(syncSessionRuntimeState(store, session.slot, true, now.monotonic));
    const core::SessionTarget& target = session.slot.target;
    TRY(applySessionEvent(store, target, {.cause = SessionCause::HostRestarted}, now.milliseconds));
    if (const auto confirmation = confirmationOf(session.slot.agent->tracker.phase)) {
        TRY(applySessionEvent(store, target, *confirmation, now.milliseconds));
        TRY(releaseTasksHeldByRestart(store, target));
    }
    if (TRY(doubtPermissionSwitch(store, target.session)))
        session.runtime.permission.clear(); // the person can ask for either mode
    return change.commit();
}

Outcome SessionRecovery::recordEnd(const Run& run, ExitStatus exit)
{
    const Outcome ended = reconcileSessionProcess(live().store, run.target, exit, TRY(present(live())));
    // Returns before the guardian is forgotten. Otherwise the run would still be stored as running
    // while the guardian that could tell of its end is already forgotten.
    if (!ended && concernsAll(ended.error()))
        return ended;
    if (!ended) { // what else is known of it can't be told, but it can be resumed
        logDamage(ended.error());
        TRY(live().store.execute(endDamaged, run.target.session.text()));
    }
    if (const Outcome forgotten = korvo_host_guardian_forget(run.target.incarnation); !forgotten)
        logDamage(forgotten.error());
    live().sessionChanged(run.target);
    live().attentionChanged(run.target);
    return {};
}

Outcome SessionRecovery::tellMissed(Run& run)
{
    // There is no live session to take a slot from, so one is made for this call, with the stored
    // cursor as its last sequence.
    SessionSlot slot{.target = run.target, .provider = run.provider, .lastSequence = run.cursor};
    if (slot.isAgent())
        slot.agent.emplace(); // so that its output is still found
    auto change = TRY(Transaction::begin(live().store));
    TRY(syncSessionRuntimeState(live().store, slot, false, live().clock.monotonicNanoseconds()));
    TRY(insertAttention(live().store, run.target, AttentionTopic::Failed, missedKey(run.target), run.cursor));
    TRY(change.commit());
    // Set after the commit, so that it doesn't speak of a notice that failed to be stored.
    run.isMissed = true;
    return {};
}

void SessionRecovery::askAgain()
{
    const std::size_t before = silent_.size();
    // An error counts as not settled: the run stays and is asked again 250 ms later, and the
    // others still get their turn in this round.
    std::erase_if(silent_, [this](Run& run) {
        const auto settled = settle(run);
        return settled && *settled;
    });
    if (silent_.size() != before)
        if (const Outcome finished = finish(); !finished)
            logDamage(finished.error());
    if (!silent_.empty())
        again_.at(live().loop.now() + pause);
}

} // namespace korvo::host
