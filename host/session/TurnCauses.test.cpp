/*
 * Plays an agent's turns by changing a tracker step by step, and checks the activity that the
 * stored session state then shows. Each step goes through `applyTurnChange` in a transaction of
 * its own and is read back from the store. The tracker and the stored state both carry over from
 * one step to the next, so the steps of a test depend on their order.
 */
#include "host/session/TurnCauses.h"

#include "base/Arena.h"
#include "host/session/testing/SessionTest.h"

namespace korvo::host {
namespace {

// An agent's output moves the tracker; this tells the session's state of it.
class TurnCauses : public testing::SessionTest {
protected:
    // Each test starts with a session whose run has begun; this cause comes before those from the
    // tracker.
    TurnCauses() { apply({SessionCause::IncarnationStarted}); }

    void apply(const CauseEvent& event)
    {
        inTransaction([&] { return applySessionEvent(*store, session, event, now); }).value();
    }

    struct Said {
        bool providerWait = false;
        bool output = false;
    };

    // The tracker is copied before `change` alters it in place, as the causes come from comparing
    // the two. Unless told otherwise, a step counts as plain output without a wait for the
    // provider.
    std::string activityAfter(const std::function<void(TurnTracker&)>& change, Said said = {false, true})
    {
        const TurnTracker before = tracker;
        change(tracker);
        const TurnChange turn{before, tracker, requests, said.providerWait, said.output};
        inTransaction([&] { return applyTurnChange(*store, session, turn, now); }).value();
        Arena arena;
        return std::string(nameOf(activityOf(readSessionState(*store, session.session, arena).value()->facts)));
    }

    static StoredDigest digestOf(Byte number)
    {
        StoredDigest digest;
        digest.value.fill(number);
        return digest;
    }

    // Sets a new turn digest, which is what makes it a new turn; the same number twice in a row
    // would start none.
    void beginTurn(Byte number)
    {
        EXPECT_EQ(activityAfter([&](TurnTracker& turn) {
                      turn.turn = digestOf(number);
                      turn.phase = TurnPhase::Working;
                      turn.wake = false;
                  }),
                  "working");
    }

    const core::SessionTarget session = addSession(1);
    TurnTracker tracker;
    // The digests 7 and 8 stand for the requests in the tracker's slots, the ids for the same
    // requests in the session's state.
    const std::vector<TrackedRequest> requests = {
        {digestOf(7), {.id = "question", .kind = AttentionKind::Question, .sourceId = "session"}},
        {digestOf(8), {.id = "approval", .kind = AttentionKind::Approval, .sourceId = "session"}}};
};

TEST_F(TurnCauses, FollowATurnFromItsPromptToItsEnd)
{
    beginTurn(1);
    EXPECT_EQ(activityAfter([&](TurnTracker& turn) { turn.pending = {requests[0].key, requests[1].key}; }),
              "waiting_input");
    // One of two requests is settled, so the session still waits for the other.
    EXPECT_EQ(activityAfter([&](TurnTracker& turn) { turn.pending[0].reset(); }), "waiting_input");
    EXPECT_EQ(activityAfter([&](TurnTracker& turn) { turn.pending[1].reset(); }), "working");
    EXPECT_EQ(activityAfter([](TurnTracker&) {}, {.providerWait = true}), "retrying");
    // A second wait finds `retry` already set and adds no cause. The plain output on the next line
    // then ends the retry.
    EXPECT_EQ(activityAfter([](TurnTracker&) {}, {.providerWait = true}), "retrying");
    EXPECT_EQ(activityAfter([](TurnTracker&) {}), "working");
    EXPECT_EQ(activityAfter([](TurnTracker& turn) { turn.phase = TurnPhase::Interrupted; }), "idle");
    EXPECT_EQ(activityAfter([](TurnTracker& turn) { turn.wake = true; }), "working");
    EXPECT_EQ(activityAfter([](TurnTracker& turn) { turn.wake = false; }), "idle");
    beginTurn(2);
    EXPECT_TRUE(std::ranges::none_of(log, [](const std::string& line) { return line.contains("invalid_transition"); }))
        << "nothing is told that doesn't fit";
}

TEST_F(TurnCauses, ATurnThatEndsTakesItsRequestsAlong)
{
    beginTurn(1);
    EXPECT_EQ(activityAfter([&](TurnTracker& turn) { turn.pending[0] = requests[0].key; }), "waiting_input");
    // Slots and phase change in one piece: the request is resolved first, then the turn ends.
    EXPECT_EQ(activityAfter([](TurnTracker& turn) {
                  turn.pending = {};
                  turn.phase = TurnPhase::Failed;
              }),
              "idle");
}

// Otherwise what waits for the agent, and word of its good end, would wait for the host's next start.
TEST_F(TurnCauses, ATurnThatEndsTakesTheDoubtAboutItAlong)
{
    beginTurn(1);
    apply({SessionCause::HostRestarted});
    // This step alone gives no cause, as the phase before it was `Working`; the doubt is still
    // that of `HostRestarted`. The next step starts from `Uncertain`, and so brings the
    // confirmation.
    EXPECT_EQ(activityAfter([](TurnTracker& turn) { turn.phase = TurnPhase::Uncertain; }), "uncertain");
    EXPECT_EQ(activityAfter([](TurnTracker& turn) { turn.phase = TurnPhase::Finished; }), "idle");
}

TEST_F(TurnCauses, AWholeTurnMayComeInOnePiece)
{
    EXPECT_EQ(activityAfter([&](TurnTracker& turn) {
                  turn.turn = digestOf(3);
                  turn.phase = TurnPhase::Finished;
              }),
              "idle");
    // One line for each cause: `IncarnationStarted` from the constructor, then `TurnStarted` and
    // `TurnEnded` from the single piece.
    EXPECT_EQ(log.size(), 3u);
}

} // namespace
} // namespace korvo::host
