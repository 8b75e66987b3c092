/*
 * Drives causes and finished turns through a store and checks the stored state, the log lines and
 * what is told of a finish. The basic fixture sends each cause in a transaction of its own and
 * reads the state back from the store, so the checks see what was written. One test runs a table
 * of causes against hand-made facts; others reach their starting point by sending causes in order.
 * The derived fixture adds a turn that ends while a child is still listed.
 */
#include "host/session/SessionTransitions.h"

#include "base/Arena.h"
#include "host/session/StateLog.h"
#include "host/session/testing/SessionTest.h"
#include "host/store/Meta.h"

namespace korvo::host {
namespace {

using Activity = SessionActivity;

class SessionTransitions : public testing::SessionTest {
protected:
    const core::SessionTarget session = target(1);

    Outcome apply(const CauseEvent& event) { return apply(session, event); }

    // The transaction is required: the step asserts that one is open. Callers that need two writes
    // in one transaction call `applySessionEvent` themselves.
    Outcome apply(const core::SessionTarget& to, const CauseEvent& event)
    {
        return inTransaction([&] { return applySessionEvent(*store, to, event, now); });
    }

    SessionState state()
    {
        // The inner value is an optional, so this is for sessions that already have a stored
        // state.
        return readSessionState(*store, session.session, arena).value().value();
    }

    std::string activity() { return std::string(nameOf(activityOf(state().facts))); }

    bool hasLogged(std::string_view part)
    {
        return std::ranges::any_of(log, [&](const std::string& line) { return line.find(part) != std::string::npos; });
    }

    // The source must not be empty, or RequestOpened would be refused whatever the id is. That
    // leaves an empty `id` as the one reason for refusal in the table below.
    static AttentionRequest question(std::string_view id)
    {
        return {.id = id, .kind = AttentionKind::Question, .sourceId = "session"};
    }

    // ChildStarted demands an id, a name and a host. ChildEnded finds the child by kind, host and
    // id, so a second call with the same id gives a matching child.
    static SessionChild child(std::string_view id) { return {.id = id, .name = "helper", .host = "host"}; }

    Arena arena;
};

// Each activity in its plainest form.
SessionFacts factsOf(Activity activity, const AttentionRequest& request, const SessionChild& child)
{
    switch (activity) {
    case Activity::Starting:
        return {};
    case Activity::Working:
        return {.turnActive = true, .working = true};
    case Activity::WaitingInput:
        return {.turnActive = true, .working = true, .requests = {request}};
    case Activity::WaitingSubagents:
        // The outcome matters here and in Idle: WakeStarted is refused until some turn has ended.
        return {.outcome = TurnOutcome::Finished, .children = {child}};
    case Activity::Retrying:
        return {.turnActive = true, .retry = true};
    case Activity::Stopping:
        return {.turnActive = true, .working = true, .stopping = true};
    case Activity::Idle:
        return {.outcome = TurnOutcome::Finished};
    case Activity::Uncertain:
        // A wake is on but no turn is open. So WakeEnded and TurnStarted fit, while TurnEnded and
        // the retry causes are refused although their masks allow an uncertain session.
        return {.wakeActive = true, .uncertain = true};
    case Activity::Ended:
        return {.ended = true};
    }
    return {};
}

// Tries each row from nine starting activities. A cause that fits must give the listed activity
// and raise the sequence by one; one that doesn't fit must leave the store as it was. Either way
// the call succeeds and logs exactly one line.
TEST_F(SessionTransitions, EachCauseMovesEachActivityAsItShould)
{
    const AttentionRequest listed = question("listed");
    const SessionChild known = child("known");
    SessionChild lost = known;
    lost.uncertain = true;

    // What becomes of starting, working, waiting_input, waiting_subagents, retrying, stopping, idle, uncertain and
    // ended; "-" where the cause doesn't fit.
    struct Row {
        CauseEvent event;
        // The columns must follow the numeric order of `SessionActivity`, because the loop below
        // casts the column's index to it.
        std::array<std::string_view, 9> to;
    };
    using enum SessionCause;
    // The result can equal the starting activity and still be a change. StopRequested during
    // waiting_input sets `stopping`, but the open request still decides the activity. The last two
    // rows turn uncertain into working for different reasons: with an outcome the wake is still
    // on, with `turnRunning` a turn is open.
    const Row table[] = {
        {{IncarnationStarted}, {"starting", "-", "-", "-", "-", "-", "-", "-", "-"}},
        {{TurnStarted}, {"working", "-", "-", "working", "-", "-", "working", "uncertain", "-"}},
        {{WakeStarted}, {"-", "-", "-", "working", "-", "-", "working", "-", "-"}},
        {{WakeEnded}, {"-", "-", "-", "-", "-", "-", "-", "uncertain", "-"}},
        {{.cause = TurnEnded, .outcome = TurnOutcome::Finished},
         {"-", "idle", "waiting_input", "-", "idle", "stopping", "-", "-", "-"}},
        {{.cause = RequestOpened, .request = question("new")},
         {"waiting_input", "waiting_input", "waiting_input", "waiting_input", "waiting_input", "waiting_input",
          "waiting_input", "uncertain", "-"}},
        {{.cause = RequestOpened, .request = question("")}, {"-", "-", "-", "-", "-", "-", "-", "-", "-"}},
        {{.cause = RequestResolved, .request = listed}, {"-", "-", "working", "-", "-", "-", "-", "-", "-"}},
        {{.cause = ChildStarted, .child = child("new")},
         {"waiting_subagents", "working", "waiting_input", "waiting_subagents", "retrying", "stopping",
          "waiting_subagents", "uncertain", "-"}},
        {{.cause = ChildEnded, .child = known}, {"-", "-", "-", "idle", "-", "-", "-", "-", "-"}},
        {{.cause = ChildUncertainty, .child = lost}, {"-", "-", "-", "uncertain", "-", "-", "-", "-", "-"}},
        {{RetryStarted}, {"-", "retrying", "waiting_input", "-", "-", "stopping", "-", "-", "-"}},
        {{RetryEnded}, {"-", "-", "-", "-", "working", "-", "-", "-", "-"}},
        {{StopRequested},
         {"stopping", "stopping", "waiting_input", "stopping", "stopping", "-", "stopping", "uncertain", "-"}},
        {{InterruptRequested}, {"-", "stopping", "waiting_input", "-", "stopping", "stopping", "-", "-", "-"}},
        {{ProcessExited}, {"ended", "ended", "ended", "ended", "ended", "ended", "ended", "ended", "-"}},
        {{HostRestarted},
         {"uncertain", "uncertain", "uncertain", "uncertain", "uncertain", "uncertain", "uncertain", "uncertain", "-"}},
        {{.cause = ProviderConfirmed, .outcome = TurnOutcome::Finished},
         {"idle", "-", "-", "-", "-", "-", "-", "working", "-"}},
        {{.cause = ProviderConfirmed, .turnRunning = true}, {"working", "-", "-", "-", "-", "-", "-", "working", "-"}},
    };
    for (const Row& row : table) {
        for (std::size_t from = 0; from < row.to.size(); ++from) {
            const auto activityBefore = static_cast<Activity>(from);
            SCOPED_TRACE(fmt::format("{} while {}", nameOf(row.event.cause), nameOf(activityBefore)));
            // Starting at 7 makes the expected sequence 8 after one accepted cause. The
            // incarnation must be the one that `apply` names, or the cause would count as news of
            // another run.
            const SessionState before{.incarnation = session.incarnation,
                                      .startedAt = 5,
                                      .sequence = 7,
                                      .facts = factsOf(activityBefore, listed, known)};
            // Overwrites what the previous round left, so no round depends on the one before.
            ASSERT_TRUE(writeSessionState(*store, session.session, before));
            // Taken after the write above, so that a later difference can come only from the
            // cause.
            const std::string unchanged = everything();
            log.clear();

            ASSERT_TRUE(apply(row.event));

            ASSERT_EQ(log.size(), 1u);
            if (row.to[from] == "-") {
                EXPECT_EQ(everything(), unchanged);
                EXPECT_TRUE(log[0].starts_with(R"({"event":"invalid_transition")")) << log[0];
            } else {
                EXPECT_EQ(activity(), row.to[from]);
                EXPECT_EQ(state().sequence, 8u);
                EXPECT_TRUE(log[0].starts_with(R"({"event":"session_state_change")")) << log[0];
            }
        }
    }
}

// Sends one cause that fits and one that doesn't, since both kinds of log line must wait for the
// commit.
TEST_F(SessionTransitions, NothingIsLoggedOfATransactionThatIsUndone)
{
    {
        // Never committed: leaving the block undoes the state and drops the waiting lines.
        auto change = Transaction::begin(*store).value();
        ASSERT_TRUE(applySessionEvent(*store, session, {SessionCause::IncarnationStarted}, now));
        // Refused, as a session that is starting has no open turn.
        ASSERT_TRUE(applySessionEvent(*store, session, {SessionCause::RetryEnded}, now));
    }
    EXPECT_TRUE(log.empty());
    EXPECT_FALSE(readSessionState(*store, session.session, arena).value());
}

// One start and 80 turns of two causes each make 1 + 160 = 161 changes, more than the 128 that are
// kept.
TEST_F(SessionTransitions, TheLogKeepsTheLatestChanges)
{
    ASSERT_TRUE(apply({SessionCause::IncarnationStarted}));
    for (int turn = 0; turn < 80; ++turn) {
        ASSERT_TRUE(apply({SessionCause::TurnStarted}));
        ASSERT_TRUE(apply({.cause = SessionCause::TurnEnded, .outcome = TurnOutcome::Failed}));
    }
    const auto changes = readStateLog(*store, session.session, arena).value();
    ASSERT_EQ(changes.size(), keptStateChanges);
    // 161 - 128 + 1 = 34, so changes 1 to 33 have been deleted one by one.
    EXPECT_EQ(changes.front().sequence, 161 - keptStateChanges + 1);
    EXPECT_EQ(changes.back().sequence, 161u);
    EXPECT_EQ(changes.back().from, Activity::Working);
    // A failed turn leaves the session idle just as a finished one does.
    EXPECT_EQ(changes.back().to, Activity::Idle);
    EXPECT_EQ(rows("SELECT COUNT(*) FROM meta WHERE key GLOB 'session-state-log/*'"), "128");
}

TEST_F(SessionTransitions, ARunIsNotMovedByNewsOfAnother)
{
    // The same session in another incarnation.
    const core::SessionTarget next = target(1, 2);
    // With no stored state the step begins from an uncertain one. The turn is accepted as sequence
    // 1, but doesn't remove the doubt.
    ASSERT_TRUE(apply({SessionCause::TurnStarted})); // nobody saw it start
    EXPECT_EQ(activity(), "uncertain");

    // Refused because the stored state belongs to the first run. The log shows ended to ended and
    // the sequence stays 1.
    ASSERT_TRUE(apply(next, {SessionCause::TurnStarted}));
    EXPECT_TRUE(hasLogged(R"("from":"ended","to":"ended","cause_event":"turn_started")"));
    EXPECT_EQ(state().sequence, 1u);

    // A start is the one cause that may replace another run's state. The sequence goes on from 1
    // to 2 instead of beginning again.
    ASSERT_TRUE(apply(next, {SessionCause::IncarnationStarted}));
    EXPECT_EQ(activity(), "starting");
    EXPECT_EQ(state().sequence, 2u);
    EXPECT_EQ(state().incarnation, next.incarnation);
}

class PendingFinishes : public SessionTransitions {
protected:
    // A turn that ends while a sub-agent is still at work.
    void endTurn(TurnOutcome outcome)
    {
        addSession(1);
        ASSERT_TRUE(apply({SessionCause::IncarnationStarted}));
        ASSERT_TRUE(apply({SessionCause::TurnStarted}));
        ASSERT_TRUE(apply({.cause = SessionCause::ChildStarted, .child = child("helper")}));
        AttentionKey key;
        key.value.fill(0xf0); // no UTF-8
        // The finish is stored first because TurnEnded is what settles it. Here the listed child
        // keeps the session from being idle, so the finish stays in the state and nothing is told
        // yet.
        ASSERT_TRUE(inTransaction([&]() -> Outcome {
            TRY(keepPendingFinish(*store, session, {.key = key, .sequence = 9, .person = true, .note = "note-1"}));
            return applySessionEvent(*store, session, {.cause = SessionCause::TurnEnded, .outcome = outcome}, now);
        }));
        EXPECT_EQ(activity(), "waiting_subagents");
        EXPECT_TRUE(state().pendingFinish);
        EXPECT_EQ(told(), "");
    }

    // The two results are joined without a separator: "finished|9" and "finished|note-1" become
    // "finished|9finished|note-1". Empty text means that neither the person nor the parent was
    // told.
    std::string told()
    {
        return rows("SELECT kind,sequence FROM attention") + rows("SELECT kind,note_id FROM agent_pending_notes");
    }
};

TEST_F(PendingFinishes, AreToldOnceTheSessionIsIdle)
{
    endTurn(TurnOutcome::Finished);
    // Removes the last child, so the session becomes idle with a finished turn and the kept word
    // is delivered.
    ASSERT_TRUE(apply({.cause = SessionCause::ChildEnded, .child = child("helper")}));
    EXPECT_EQ(told(), "finished|9finished|note-1");
    EXPECT_FALSE(state().pendingFinish);
}

TEST_F(PendingFinishes, AreDroppedWhenSomethingOvertakesThem)
{
    endTurn(TurnOutcome::Finished);
    // Accepted while a child is listed, since no turn is open. The new turn makes the old word
    // stale.
    ASSERT_TRUE(apply({SessionCause::TurnStarted}));
    EXPECT_FALSE(state().pendingFinish);
    EXPECT_EQ(told(), "");
}

TEST_F(PendingFinishes, AreDroppedWhenTheTurnFailed)
{
    endTurn(TurnOutcome::Failed);
    // The session becomes idle here too, but a failed outcome means the word is dropped without
    // being delivered.
    ASSERT_TRUE(apply({.cause = SessionCause::ChildEnded, .child = child("helper")}));
    EXPECT_FALSE(state().pendingFinish);
    EXPECT_EQ(told(), "");
}

TEST_F(PendingFinishes, AreKeptForTheRunThatTheyAreAbout)
{
    // There is no state yet, so this creates one that is marked uncertain.
    ASSERT_TRUE(keepPendingFinish(*store, session, {.sequence = 1}));
    EXPECT_EQ(activity(), "uncertain") << "nobody has seen it start";
    // Succeeds without writing: the other incarnation doesn't match the stored one, and sequence 1
    // stays.
    ASSERT_TRUE(keepPendingFinish(*store, target(1, 2), {.sequence = 2}));
    EXPECT_EQ(state().pendingFinish.value().sequence, 1);
}

TEST_F(SessionTransitions, AStatusIsThatOfTheRunAsked)
{
    EXPECT_EQ(readSessionStatus(*store, session, false, arena).value().activity, Activity::Uncertain);
    ASSERT_TRUE(apply({SessionCause::IncarnationStarted}));
    ASSERT_TRUE(apply({SessionCause::TurnStarted}));
    ASSERT_TRUE(apply({.cause = SessionCause::RequestOpened, .request = question("one")}));
    const SessionStatus status = readSessionStatus(*store, session, false, arena).value();
    EXPECT_EQ(status.activity, Activity::WaitingInput);
    EXPECT_EQ(status.request.value().id, "one");
    // The stored run is waiting for input, yet another incarnation of the same session reads as
    // ended.
    EXPECT_EQ(readSessionStatus(*store, target(1, 2), true, arena).value().activity, Activity::Ended);
}

TEST_F(SessionTransitions, ADamagedRecordIsNamedAndStays)
{
    // The test writes past the state's own functions, so this must be the key under which they
    // look for the record.
    const std::string key = "session-state/v1/" + session.session.text();
    // In turn: a member is missing, one is unknown, the text is no object, and the text breaks
    // off.
    for (const auto& [text, error] : std::initializer_list<std::pair<std::string, Error>>{
             {"{}", Error::MissingField},
             {R"({"incarnation":")" + session.incarnation.text() + R"(","more":1})", Error::UnknownField},
             {"[]", Error::UnexpectedToken},
             {"{", Error::UnexpectedEndOfInput}}) {
        ASSERT_TRUE(writeMetaText(*store, key, text));
        EXPECT_EQ(apply({SessionCause::TurnStarted}).error(), error) << text;
        // The step fails on reading, before it writes anything, so the damaged text is still there
        // to be examined.
        EXPECT_EQ(readMetaText(*store, key).value(), text);
    }
}

} // namespace
} // namespace korvo::host
