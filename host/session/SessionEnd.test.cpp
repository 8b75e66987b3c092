/*
 * Runs the ways to record an end against the fixture's store and reads the result back as text,
 * with columns joined by "|" and null shown as "-". Several tests take everything() before and
 * after a call to show that a repeated or failed one leaves no trace. The last two tests go beyond
 * the recording itself: one covers how a reason is chosen, the other how many notes for parents
 * are kept.
 */
#include "host/session/SessionEnd.h"

#include "base/Arena.h"
#include "host/session/Attention.h"
#include "host/session/ParentNotes.h"
#include "host/session/QueuedTasks.h"
#include "host/session/SessionSlot.h"
#include "host/session/SessionTransitions.h"
#include "host/session/testing/SessionTest.h"
#include "host/store/Meta.h"

namespace korvo::host {
namespace {

class SessionEnd : public testing::SessionTest {
protected:
    // Starts the run in the store first, so that the end meets a session at work. The slot's
    // lastSequence keeps its default, which is why the tests expect the last event as number 1.
    SessionSlot slotOf(const core::SessionTarget& target)
    {
        inTransaction([&] {
            return applySessionEvent(*store, target, {SessionCause::IncarnationStarted}, now);
        }).value();
        return {.target = target, .provider = ProviderKind::Claude, .agent = AgentState()};
    }

    std::string row()
    {
        return rows("SELECT state,exit_status,cursor FROM sessions WHERE id=?", session.session.text());
    }
    std::string lastEvents() { return rows("SELECT sequence,kind,data FROM events"); }

    // Must stay above session, whose initializer uses it: members are initialized in the order of
    // their declaration.
    const core::SessionTarget parent = addSession(1);
    const core::SessionTarget session = addChild(2, parent, "child");
};

TEST_F(SessionEnd, IsRecordedOnceHoweverOftenItIsTold)
{
    SessionSlot slot = slotOf(session);
    slot.hasParent = true;
    ASSERT_TRUE(endSession(*store, slot, 0, now));
    EXPECT_TRUE(slot.ended);
    EXPECT_EQ(row(), "ended|0|1");
    EXPECT_EQ(lastEvents(), "1|lifecycle|" + base64Text(asBytes("ended")));
    EXPECT_EQ(rows("SELECT kind FROM agent_pending_notes"), "ended");
    EXPECT_EQ(readMetaText(*store, "session-end/v1/" + session.session.text()).value(),
              session.incarnation.text() + ";exited;0;0;");

    const std::string recorded = everything();
    // With the flag still set, endSession would return at once and never reach the check of the
    // stored row.
    slot.ended = false;
    ASSERT_TRUE(endSession(*store, slot, 0, now));
    // The slot still stands at sequence 0, so this compares against event 1 and finds the same
    // end.
    ASSERT_TRUE(recordSessionExit(*store, sessionExit(slot, 0).value(), now));
    // An empty Moment will do, since the ended row makes this return before the time is used.
    ASSERT_TRUE(reconcileSessionProcess(*store, session, 0, {}));
    EXPECT_EQ(everything(), recorded);

    // Only the status differs from the recorded end, and below only the correlation. Either is
    // enough to make it another end.
    EXPECT_EQ(recordSessionExit(*store, sessionExit(slot, 1).value(), now).error(), Error::CorruptStorage);
    slot.correlation.value.fill(1);
    EXPECT_EQ(recordSessionExit(*store, sessionExit(slot, 0).value(), now).error(), Error::CorruptStorage);
    EXPECT_EQ(everything(), recorded);
}

TEST_F(SessionEnd, OfALostProcessTellsThePerson)
{
    // Called only to start the run; reconcileSessionProcess builds a slot of its own.
    slotOf(session);
    ASSERT_TRUE(reconcileSessionProcess(*store, session, std::nullopt, {.monotonic = 1, .milliseconds = now}));
    EXPECT_EQ(row(), "ended|-|1");
    EXPECT_EQ(lastEvents(), "1|lifecycle|" + base64Text(asBytes("host_stopped")));
    // The attention carries the number of the last event, 1, and not that of the one before.
    EXPECT_EQ(rows("SELECT kind,sequence FROM attention"), "failed|1");
    // The reason is recorded only for an end with an exit status.
    EXPECT_FALSE(readMetaText(*store, "session-end/v1/" + session.session.text()).value());

    const std::string recorded = everything();
    ASSERT_TRUE(reconcileSessionProcess(*store, session, std::nullopt, {.monotonic = 1, .milliseconds = now}));
    EXPECT_EQ(everything(), recorded);
}

TEST_F(SessionEnd, ThatWasAskedForIsToldAsSuchByTheNextDaemon)
{
    slotOf(session);
    NewCommand stop = command("stop", session);
    stop.op = Method::SessionStop;
    // A stop counts as accepted from "dispatched" on, so inserting the command alone would not be
    // enough.
    inTransaction([&]() -> Outcome {
        TRY(insertCommand(*store, stop));
        return setCommandState(*store, "stop", CommandState::Dispatched);
    }).value();
    // By itself 143 would be told as "signal", as it lies between 129 and 192. The accepted stop
    // goes first.
    ASSERT_TRUE(reconcileSessionProcess(*store, session, 143, {.monotonic = 1, .milliseconds = now}));
    EXPECT_EQ(readMetaText(*store, "session-end/v1/" + session.session.text()).value(),
              session.incarnation.text() + ";stop_requested;0;0;");
}

TEST_F(SessionEnd, AKillLeavesAllOfItOrNothing)
{
    const SessionSlot slot = slotOf(session);
    const std::string killed = killBetweenStatements([&](Store& own) {
        // endSession marks the slot it is given, so each run works on a copy; a marked one would
        // return without writing.
        SessionSlot ending = slot;
        endSession(own, ending, 0, now).value();
    });
    SessionSlot ending = slot;
    ASSERT_TRUE(endSession(*store, ending, 0, now));
    EXPECT_EQ(everything(), killed);
    EXPECT_EQ(row(), "ended|0|1");
}

TEST_F(SessionEnd, OfATerminalKeepsItsScreen)
{
    SessionSlot slot = slotOf(session);
    // The fields left out keep their defaults, so the cursor is at 0,0 and the screen isn't the
    // alternate one.
    const ScreenCapture screen{.text = "$ exit", .columns = 80, .rows = 24};
    ASSERT_TRUE(recordSessionExit(*store, sessionExit(slot, 3, screen).value(), now));
    EXPECT_EQ(rows("SELECT text,columns FROM terminal_screens"), "$ exit|80");
    EXPECT_EQ(row(), "ended|3|1");
}

TEST_F(SessionEnd, SettlesWhatCantReachTheAgentAnyMore)
{
    SessionSlot slot = slotOf(session);
    AttentionKey question;
    question.value.fill(5);
    // An open question makes sessionExit withdraw it and leaves no grant clock to stop.
    slot.budget = {.inForce = true, .question = question};
    ASSERT_TRUE(insertAttention(*store, session, AttentionTopic::Question, question, 0, "budget"));
    // Two tasks that differ in where they come from: the end takes the contact's out of the queue
    // and leaves the person's.
    ASSERT_TRUE(inTransaction([&]() -> Outcome {
        TRY(enqueueTask(*store, command("a2a-in-c-1", session), "from a contact", false));
        return enqueueTask(*store, command("a", session), "from the person", false);
    }));
    ASSERT_TRUE(endSession(*store, slot, 129, now));
    EXPECT_EQ(rows("SELECT request FROM queued_tasks"), "a") << "a resumed session may still get it";
    EXPECT_EQ(rows("SELECT handled FROM attention"), "1");
    EXPECT_EQ(rows("SELECT resolution,device FROM attention_cleared"), "withdrawn|");
}

TEST_F(SessionEnd, ThatCouldNotBeWrittenIsTriedAgain)
{
    SessionSlot slot = slotOf(session);
    const std::string before = everything();
    // Cleared here so that the check below speaks of the failed attempt alone.
    log.clear();
    // The callback runs after the end has been written but before the commit, so its error shows
    // that those writes are undone too.
    EXPECT_EQ(endSession(*store, slot, 0, now, [](Store&) -> Outcome { return Error::StorageFull; }).error(),
              Error::StorageFull);
    EXPECT_FALSE(slot.ended);
    EXPECT_EQ(everything(), before);
    EXPECT_TRUE(log.empty());
    // The same slot works again because the failure didn't mark it.
    EXPECT_TRUE(endSession(*store, slot, 0, now));
}

TEST_F(SessionEnd, IsToldToTheParentOnlyWhereItDoesNotKnow)
{
    SessionSlot slot = slotOf(session);
    slot.hasParent = true;
    // Stands for a parent that was told in the other way. It names the current incarnation, as a
    // mark of another run would not hold the note back.
    ASSERT_TRUE(writeMetaText(*store, "a2a/reported-exit/" + session.session.text(), session.incarnation.text()));
    ASSERT_TRUE(endSession(*store, slot, 0, now));
    EXPECT_EQ(rows("SELECT * FROM agent_pending_notes"), "");
}

TEST_F(SessionEnd, ReasonIsTheFirstThatApplies)
{
    struct Case {
        std::string_view reason;
        ExitStatus status;
        std::function<void(SessionSlot&)> prepare = [](SessionSlot&) {};
    };
    // The inner lambda copies the kind and the text, because it is called long after this one has
    // returned.
    const auto failure = [](AgentFailure::Kind kind, std::string error = "Any") {
        return [=](SessionSlot& slot) { slot.agent->failure = AgentFailure{kind, error, 9}; };
    };
    // Covers both edges of the signal range: 128 and 193 are plain errors, 129 and 192 are
    // signals. The rows with several flags fix the order: a failed launch goes before a kill, and
    // a kill before a stop.
    const Case cases[] = {
        {"exited", 0},
        {"exit_error", 128},
        {"signal", 129},
        {"signal", 192},
        {"exit_error", 193},
        {"launch_failed", 127},
        {"host_stopped", std::nullopt},
        {"stop_requested", 0, [](SessionSlot& slot) { slot.stopRequested = true; }},
        {"kill_requested", 137, [](SessionSlot& slot) { slot.stopRequested = slot.killRequested = true; }},
        {"launch_failed", 0, [](SessionSlot& slot) { slot.launchFailed = slot.killRequested = true; }},
        {"account_capacity", 0, failure(AgentFailure::Kind::Capacity)},
        {"provider_closed", 0, failure(AgentFailure::Kind::Closed)},
        {"provider_protocol", 0, failure(AgentFailure::Kind::Protocol)},
        {"provider_limit", 0, failure(AgentFailure::Kind::Limit)},
        {"provider_line_limit", 0, failure(AgentFailure::Kind::Limit, "ProviderLineLimit")},
    };
    for (const auto& [reason, status, prepare] : cases) {
        // A new slot for each case, so that no flag or failure carries over to the next.
        SessionSlot slot{.target = session, .agent = AgentState()};
        prepare(slot);
        EXPECT_EQ(nameOf(exitReason(slot, status).reason), reason);
    }
}

TEST_F(SessionEnd, NotesHaveRoomForSixtyFour)
{
    const auto keep = [&](const SessionId& child, std::string_view note) {
        return inTransaction([&] { return keepParentNote(*store, child, NoteKind::Failed, note); }).value();
    };
    // Numbers 100 to 163 make 64 children with one note each, which fills the room.
    for (Byte number = 100; number < 164; ++number)
        ASSERT_TRUE(keep(addSession(number).session, fmt::format("note-{}", number)));
    log.clear();
    EXPECT_FALSE(keep(session.session, "note-new"));
    ASSERT_EQ(log.size(), 1u);
    EXPECT_NE(log[0].find("queue_full"), std::string::npos);
    // A child that already has a note gets its new one in place of the old, so this succeeds
    // although the room is full and the count stays at 64.
    EXPECT_TRUE(keep(target(100).session, "note-newer"));
    EXPECT_EQ(rows("SELECT COUNT(*),SUM(note_id='note-newer') FROM agent_pending_notes"), "64|1");
}

} // namespace
} // namespace korvo::host
