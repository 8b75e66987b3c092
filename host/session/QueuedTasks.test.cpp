/*
 * Tests the queue of tasks on a store with one session: its order and limits, holding,
 * withdrawing, deliveries between agents, and the cursor of agent results. The fixture wraps
 * enqueuing in the transaction that `enqueueTask` asserts, and turns the queue and the commands'
 * states into text to compare. The ids are part of each case, since their beginning decides the
 * kind: "a" is a person's, "a2a-in-1" an agent's, "a2a-in-c-1" a contact's.
 */
#include "host/session/QueuedTasks.h"

#include "host/session/AgentResultsCursor.h"
#include "host/session/RuntimeSync.h"
#include "host/session/SessionSlot.h"
#include "host/session/testing/SessionTest.h"
#include "host/store/Meta.h"

namespace korvo::host {
namespace {

class QueuedTasks : public testing::SessionTest {
protected:
    Outcome enqueue(std::string_view id, std::string_view text, bool hold = false)
    {
        return inTransaction([&] { return enqueueTask(*store, command(id, session), text, hold); });
    }

    // The tasks oldest first, each followed by a space: "a:first held b:second ". Empty when
    // nothing waits.
    std::string waiting(const core::SessionTarget& of)
    {
        std::string text;
        const auto tasks = readQueuedTasks(*store, of).value();
        for (const QueuedTask& task : tasks)
            text += fmt::format("{}{}:{} ", task.held ? "held " : "", task.request, task.text);
        return text;
    }

    // Takes the request's own id as well as the task's from `queuedTaskId`; the two commands have
    // states of their own.
    std::string stateOf(std::string_view id) { return rows("SELECT state FROM commands WHERE id=?", id); }

    const core::SessionTarget session = addSession(1);
};

TEST_F(QueuedTasks, WaitInOrderUntilTheirCommandIsSettled)
{
    ASSERT_TRUE(enqueue("a", "first"));
    ASSERT_TRUE(enqueue("b", "second", true));
    EXPECT_EQ(waiting(session), "a:first held b:second ");
    EXPECT_EQ(stateOf("a"), "dispatched");

    const std::string task = queuedTaskId("a");
    EXPECT_EQ(task.size(), 39u);
    EXPECT_EQ(stateOf(task), "pending");
    // Only the command is settled; the task leaves the queue without being touched itself.
    ASSERT_TRUE(setCommandState(*store, task, CommandState::Dispatched));
    EXPECT_EQ(waiting(session), "held b:second ");
}

TEST_F(QueuedTasks, HaveRoomForFourOfEachKind)
{
    // The last two kinds begin alike but are counted apart. The texts differ within a kind, or the
    // second would be refused as a duplicate long before the queue is full.
    for (const std::string_view kind : {"", "note-", "a2a-in-", "a2a-in-c-"}) {
        for (int number = 0; number < 4; ++number)
            ASSERT_TRUE(enqueue(fmt::format("{}{}", kind, number), fmt::format("{}", number)));
        // A refused task must leave no trace, not even the request's command.
        const std::string before = everything();
        EXPECT_EQ(enqueue(fmt::format("{}5", kind), "5").error(), Error::QueueFull);
        EXPECT_EQ(everything(), before);
    }
    // Four kinds of four: the most that can be read without `CorruptStorage`.
    EXPECT_EQ(readQueuedTasks(*store, session).value().size(), 16u);
}

TEST_F(QueuedTasks, OnlyAgentsRepeatThemselves)
{
    ASSERT_TRUE(enqueue("a", "same"));
    EXPECT_EQ(enqueue("b", "same").error(), Error::QueuedTaskDuplicate);
    // Texts are compared only within a kind, so a note may say what a person's task says.
    ASSERT_TRUE(enqueue("note-1", "same"));
    ASSERT_TRUE(enqueue("a2a-in-1", "same"));
    ASSERT_TRUE(enqueue("a2a-in-2", "same"));
}

TEST_F(QueuedTasks, AreTakenBackUnlessTheyAreBeingSent)
{
    ASSERT_TRUE(enqueue("a", "sending"));
    ASSERT_TRUE(enqueue("b", "waiting"));
    ASSERT_TRUE(enqueue("c", "held", true));
    // Puts the task where `markTaskSending` would.
    store->execute("UPDATE queued_tasks SET state='sending' WHERE request='a'").value();

    // The withdrawal finds no waiting row, so it counts nothing and leaves the command to whoever
    // sends the task.
    EXPECT_EQ(settleQueuedTask(*store, session, queuedTaskId("a")).value(), 0u);
    EXPECT_EQ(stateOf(queuedTaskId("a")), "pending");
    EXPECT_EQ(settleQueuedTask(*store, session, queuedTaskId("b")).value(), 1u);
    EXPECT_EQ(stateOf(queuedTaskId("b")), "failed");
    // Only "c" is left to take back: "b" is gone and "a" is being sent.
    EXPECT_EQ(settleQueuedTask(*store, session, "").value(), 1u) << "all that wait";
    EXPECT_EQ(stateOf(queuedTaskId("c")), "failed");
    EXPECT_EQ(rows("SELECT request,state FROM queued_tasks"), "a|sending");
}

TEST_F(QueuedTasks, NameASenderOnlyWhenAGrantLetItThrough)
{
    NewCommand allowed = command("allowed", session);
    allowed.grant = GrantCover{"sender", "own-agents", "own tree"};
    ASSERT_TRUE(inTransaction([&] { return enqueueTask(*store, allowed, R"({"sender":"sender"})", false); }));
    // Names the same sender but has no grant, so the name counts for nothing. The extra field
    // keeps the text from being a duplicate of the first.
    ASSERT_TRUE(enqueue("pretended", R"({"sender":"sender","more":1})"));
    // Text that isn't JSON must not make the query fail: `json_valid` keeps `json_extract` away
    // from it.
    ASSERT_TRUE(enqueue("text", "{not json"));
    const auto tasks = readQueuedTasks(*store, session).value();
    EXPECT_EQ(tasks[0].sender, "sender");
    EXPECT_EQ(tasks[1].sender, "");
    EXPECT_EQ(tasks[2].sender, "");
}

TEST_F(QueuedTasks, AreHeldForTheNextRunExceptBetweenAgents)
{
    ASSERT_TRUE(enqueue("a", "person"));
    ASSERT_TRUE(enqueue("a2a-in-1", "agent"));
    ASSERT_TRUE(enqueue("a2a-in-c-1", "contact"));
    // Without a new run the agent's message is held like the person's; only the contact's fails.
    ASSERT_TRUE(holdQueuedTasks(*store, session));
    EXPECT_EQ(waiting(session), "held a:person held a2a-in-1:agent ");
    EXPECT_EQ(stateOf(queuedTaskId("a2a-in-c-1")), "failed");

    const core::SessionTarget next = target(1, 2);
    // Both tasks change to the new run, but only the agent's is released by it.
    ASSERT_TRUE(holdQueuedTasks(*store, session, next.incarnation));
    EXPECT_EQ(waiting(session), "");
    EXPECT_EQ(waiting(next), "held a:person a2a-in-1:agent ");
}

TEST_F(QueuedTasks, DeliveriesWaitBehindHeldOnesAndAreReleasedTogether)
{
    SessionSlot slot{.target = session, .provider = ProviderKind::Claude, .agent = AgentState()};
    const AgentMessage message{"task", "m1", "hello"};
    const auto deliver = [&](const AgentMessage& sent, bool hold) {
        return inTransaction([&] { return enqueueAgentDelivery(*store, session, &slot, sent, hold, {}); });
    };
    EXPECT_TRUE(shouldHoldAgentDelivery(*store, session, nullptr).value()) << "it isn't running";
    EXPECT_FALSE(shouldHoldAgentDelivery(*store, session, &slot).value());
    slot.agent->tracker.phase = TurnPhase::Failed;
    EXPECT_TRUE(shouldHoldAgentDelivery(*store, session, &slot).value());
    // From here on the phase no longer asks for holding, so the next true can only come from the
    // held message in the store.
    slot.agent->tracker.phase = TurnPhase::Finished;

    ASSERT_TRUE(deliver(message, true));
    EXPECT_TRUE(slot.agent->queuedWork);
    // Agents may repeat a text, so `checkRoom` lets it pass; it is the id, the same for the same
    // message, that can't be stored twice.
    EXPECT_FALSE(deliver(message, true)) << "the same message twice";
    EXPECT_TRUE(shouldHoldAgentDelivery(*store, session, &slot).value());

    ASSERT_TRUE(writeAgentResultsCursor(*store, session.session, {.next = 3, .last = 5, .heldThrough = 5}));
    // Cleared to show that the sync sets it again when it releases the held message.
    slot.agent->queuedWork = false;
    ASSERT_TRUE(inTransaction([&] { return syncSessionRuntimeState(*store, slot, true, 1); }));
    EXPECT_TRUE(slot.agent->queuedWork);
    EXPECT_EQ(waiting(session), agentDeliveryId(session.session, message) + ":hello ");
    EXPECT_EQ(readAgentResultsCursor(*store, session.session).value()->heldThrough, 0);

    EXPECT_TRUE(inTransaction([&] { return withdrawTaskDeliveries(*store, session, "task"); }).value());
    EXPECT_FALSE(inTransaction([&] { return withdrawTaskDeliveries(*store, session, "task"); }).value());

    // A slot without an agent is an error, whereas no slot at all means to hold.
    slot.agent.reset();
    EXPECT_EQ(shouldHoldAgentDelivery(*store, session, &slot).error(), Error::QueuedDeliveryUnsupported);
}

TEST_F(QueuedTasks, ACursorNeedsItsTwoEnds)
{
    const std::string key = "a2a/results/v1/" + session.session.text();
    EXPECT_FALSE(hasUnmaterialisedMessages(*store, session.session).value());
    ASSERT_TRUE(writeMetaText(*store, key, R"({"last":2,"next":1})"));
    // The order of the fields doesn't matter. With `next` at 1 and `last` at 2 there are messages
    // still to come.
    EXPECT_EQ(readAgentResultsCursor(*store, session.session).value(), (AgentResultsCursor{.next = 1, .last = 2}));
    EXPECT_TRUE(hasUnmaterialisedMessages(*store, session.session).value());
    ASSERT_TRUE(writeMetaText(*store, key, R"({"next":1})"));
    // A missing end is reported, not replaced by a default.
    EXPECT_EQ(readAgentResultsCursor(*store, session.session).error(), Error::MissingField);
}

} // namespace
} // namespace korvo::host
