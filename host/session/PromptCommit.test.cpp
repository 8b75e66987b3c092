/*
 * Sends a queued task through `commitPrompt` with a real store and watches three things: the bytes
 * that the agent got, the number of drops and the task's state in the table. One test lets the
 * commit succeed, the other makes it fail and then settles the open outcome.
 */
#include "host/session/PromptCommit.h"

#include "host/session/QueuedTasks.h"
#include "host/session/Reservations.h"
#include "host/session/testing/SessionTest.h"

#include <sqlite3.h>

namespace korvo::host {
namespace {

// A queued task on its way to the agent.
class PromptCommit : public testing::SessionTest {
protected:
    PromptCommit()
    {
        inTransaction([&] { return enqueueTask(*store, command("request", session), "hello", false); }).value();
    }

    Outcome send(std::string line = "hello\n")
    {
        return commitPrompt(*store, reservations, session,
                            {.command = task,
                             .line = std::move(line),
                             .record = [this](Store& store, Reservation&) -> Outcome {
                                 // An error here ends the transaction before its commit, so a task
                                 // that is no longer queued sends nothing.
                                 return TRY(markTaskSending(store, session, task)) ? Outcome()
                                                                                   : Error::QueuedTaskNotFound;
                             },
                             .send =
                                 [this](std::string sent, Durability::Generation after) {
                                     // Proves that the commit is over before any bytes are passed
                                     // on.
                                     EXPECT_FALSE(store->inTransaction());
                                     EXPECT_EQ(after, database.durability().current());
                                     agent += sent;
                                 },
                             .drop = [this] { ++dropped; }});
    }

    std::string taskState() { return rows("SELECT state FROM queued_tasks"); }

    const core::SessionTarget session = addSession(1);
    const std::string task = queuedTaskId("request");
    Reservations reservations{*store};
    std::string agent; // what it got
    int dropped = 0;
};

TEST_F(PromptCommit, SendsWhatIsRecorded)
{
    // As in a running host, whose commits are brought to disk by a thread.
    ASSERT_TRUE(database.durability().start(Store::open(database, Store::Access::readWrite).value()));
    // One byte above the limit of 65,536. It is refused before the task is marked, so the next
    // send still finds it queued.
    EXPECT_EQ(send(std::string(65'537, 'a')).error(), Error::InputLimit);
    ASSERT_TRUE(send());
    EXPECT_EQ(agent, "hello\n");
    EXPECT_EQ(taskState(), "sending");
    EXPECT_EQ(send().error(), Error::QueuedTaskNotFound) << "it doesn't wait any more";
    EXPECT_EQ(agent, "hello\n");
}

TEST_F(PromptCommit, SendsNothingWhenTheCommitFailed)
{
    // A commit hook that returns nonzero makes SQLite turn the COMMIT into a rollback.
    sqlite3_commit_hook(store->handle(), [](void*) { return 1; }, nullptr);
    EXPECT_FALSE(send());
    // Removed at once, because the later commits have to succeed.
    sqlite3_commit_hook(store->handle(), nullptr, nullptr);
    EXPECT_EQ(agent, "");
    EXPECT_EQ(send().error(), Error::StorageBusy) << "nobody knows yet what became of the first";
    EXPECT_EQ(dropped, 0);

    // Finds that the commit didn't happen and runs the held callback, which calls `drop` instead
    // of `send`.
    ASSERT_TRUE(reservations.recover(1));
    EXPECT_EQ(agent, "");
    EXPECT_EQ(dropped, 1);
    // The rollback also undid `sending`, so the same task can be sent again.
    EXPECT_EQ(taskState(), "queued");
    ASSERT_TRUE(send());
    EXPECT_EQ(agent, "hello\n");
}

} // namespace
} // namespace korvo::host
