/*
 * Runs `pruneCommands` on a real store and checks both of its jobs: deleting old finished commands
 * in batches, and failing queued tasks whose session can't take them any more. Each command or
 * task that is set up meets a different condition of the statements, and its id shows in the
 * result which one held.
 */
#include "host/session/CommandPruning.h"

#include "host/session/testing/SessionTest.h"

namespace korvo::host {
namespace {

class Pruning : public testing::SessionTest {
protected:
    // The ids follow the insertion order, so in an empty table "c904" has rowid 904.
    void addFinished(std::int64_t count)
    {
        store
            ->execute(
                "WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i+1 FROM n WHERE i<?) INSERT INTO "
                "commands(id,digest,session,incarnation,op,state) SELECT 'c'||i,x'','','','host.rename','dispatched' "
                "FROM n",
                count)
            .value();
    }

    // The fixture's time is in milliseconds, while pruning counts in seconds.
    static constexpr std::int64_t nowSeconds = now / 1000;
};

TEST_F(Pruning, ForgetsOnlyOldCommandsThatNothingRefersTo)
{
    addFinished(5'000);
    // c1 to c4 are old enough to go, but each stays for its own reason: its state, its operation,
    // or a reference from one of two tables.
    store->execute("UPDATE commands SET state='uncertain' WHERE id='c1'").value();
    store->execute("UPDATE commands SET op='device.enroll' WHERE id='c2'").value();
    store->execute("INSERT INTO admin_results VALUES('c3','','{}')").value();
    store->execute("INSERT INTO provider_requests(session,incarnation,id,kind,input,command_id) "
                   "VALUES('s','i','r','approval','{}','c4')")
        .value();
    std::int64_t passes = 0;
    while (pruneCommands(*store, nowSeconds).value() > 0)
        ++passes;
    // The latest 4,096 and the row before them stay, so only rowids below 904 may go. Without c1
    // to c4 that leaves 899 rows: three batches of 256 and one of 131.
    EXPECT_EQ(passes, 4) << "one batch each";
    EXPECT_EQ(rows("SELECT COUNT(*),MAX(rowid) FROM commands"), "4101|5000");
    EXPECT_EQ(rows("SELECT id FROM commands ORDER BY rowid LIMIT 5"), "c1\nc2\nc3\nc4\nc904");
}

TEST_F(Pruning, FailsTasksThatCantBeSentAnyMore)
{
    const core::SessionTarget gone = target(9);
    const core::SessionTarget terminal = addSession(1, "terminal");
    const core::SessionTarget agent = addSession(2);
    store->execute("UPDATE sessions SET state='ended'").value();
    // Makes the agent's conversation one that can be taken up again, without which "agents" would
    // fail too.
    store->execute("INSERT INTO provider_sessions(session,provider_id) VALUES(?,'resumable')", agent.session.text())
        .value();
    const auto add = [&](std::string_view id, std::string_view request, const core::SessionTarget& session,
                         std::int64_t at) {
        // Both commands start as pending, as a task whose command is settled would be deleted
        // whatever its session.
        for (const std::string_view command : {id, request})
            store
                ->execute(
                    "INSERT INTO commands(id,digest,session,incarnation,op,state) VALUES(?,x'','','','session.message',"
                    "'pending')",
                    command)
                .value();
        store->execute("INSERT INTO queued_tasks VALUES(?,?,?,?,'text','held',?)", id, request, session.session.text(),
                       session.incarnation.text(), at)
            .value();
    };
    constexpr std::int64_t week = 604'800;
    add("gone", "r1", gone, nowSeconds);
    add("terminal", "r2", terminal, nowSeconds);
    // One second short of a week still waits; exactly a week, as in "old", doesn't.
    add("recent", "r3", agent, nowSeconds - week + 1);
    add("old", "r4", agent, nowSeconds - week);
    add("agents", "a2a-in-1", agent, nowSeconds - week);
    // Matches "a2a-in-*" as well, but the narrower "a2a-in-c-*" takes it out of the exception, so
    // it fails like "old".
    add("contacts", "a2a-in-c-1", agent, nowSeconds - week);
    ASSERT_TRUE(pruneCommands(*store, nowSeconds));
    EXPECT_EQ(rows("SELECT command FROM queued_tasks ORDER BY command"), "agents\nrecent");
    // Only a task's own command fails. The four from `request` stay pending, or this would be 8.
    EXPECT_EQ(rows("SELECT COUNT(*) FROM commands WHERE state='failed'"), "4");
}

} // namespace
} // namespace korvo::host
