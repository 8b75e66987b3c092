#include "host/ingest/Retention.h"

#include "host/session/testing/SessionTest.h"

namespace korvo::host {
namespace {

class Retention : public testing::SessionTest {
protected:
    // A batch of one event with so many bytes.
    void add(const core::SessionTarget& session, std::int64_t sequence, std::int64_t bytes = 1)
    {
        const std::string id = session.session.text();
        const std::string incarnation = session.incarnation.text();
        store->execute("INSERT INTO events(session,incarnation,sequence,kind,data) VALUES(?,?,?,'structured','')", id,
                       incarnation, sequence)
            .value();
        store->execute("INSERT INTO provider_records(session,incarnation,key,digest,first_sequence,last_sequence,data) "
                       "VALUES(?1,?2,randomblob(32),zeroblob(32),?3,?3,printf('%.*c',?4,'x'))",
                       id, incarnation, sequence, bytes)
            .value();
        store->execute("UPDATE sessions SET cursor=? WHERE id=?", sequence, id).value();
    }

    void retain(const core::SessionTarget& session, std::int64_t cursor, const RetentionLimits& limits = {})
    {
        inTransaction([&] { return retainProviderRecords(*store, session, cursor, limits); }).value();
    }

    std::string kept(const core::SessionTarget& session)
    {
        return rows("SELECT retained_from,(SELECT group_concat(sequence) FROM events WHERE session=id),(SELECT "
                    "group_concat(first_sequence) FROM provider_records WHERE session=id) FROM sessions WHERE id=?",
                    session.session.text());
    }
};

TEST_F(Retention, KeepsTheLatestEventsOfARun)
{
    const auto session = addSession(1);
    const auto other = addSession(2);
    for (const std::int64_t sequence : {1, 2, 3})
        add(session, sequence);
    add(other, 1);
    retain(session, 16'384);
    EXPECT_EQ(kept(session), "1|1,2,3|1,2,3");
    retain(session, 16'385);
    EXPECT_EQ(kept(session), "2|2,3|2,3");
    retain(session, 16'387);
    EXPECT_EQ(kept(session), "4|-|-");
    EXPECT_EQ(kept(other), "1|1|1");
}

TEST_F(Retention, TakesTheOldestOfAllSessionsInPortions)
{
    const RetentionLimits limits{.mostBytes = 100, .keptBytes = 50, .portion = 20};
    const auto running = addSession(1);
    const auto ended = addSession(2);
    store->execute("UPDATE sessions SET state='ended' WHERE id=?", ended.session.text()).value();
    add(running, 1, 10); // the oldest of all, but a running session keeps its latest
    for (std::int64_t sequence = 1; sequence <= 9; ++sequence)
        add(ended, sequence, 10);
    retain(ended, 9, limits);
    EXPECT_EQ(kept(ended), "1|1,2,3,4,5,6,7,8,9|1,2,3,4,5,6,7,8,9") << "exactly as much as may be";

    add(ended, 10, 10);
    retain(ended, 10, limits);
    EXPECT_EQ(kept(ended), "3|3,4,5,6,7,8,9,10|3,4,5,6,7,8,9,10") << "one portion";
    retain(running, 1, limits);
    EXPECT_EQ(kept(ended), "5|5,6,7,8,9,10|5,6,7,8,9,10") << "it goes on below the limit";
    for (int more = 0; more < 3; ++more)
        retain(running, 1, limits);
    EXPECT_EQ(kept(ended), "6|6,7,8,9,10|6,7,8,9,10");
    EXPECT_EQ(kept(running), "1|1|1");
    EXPECT_EQ(rows("SELECT COUNT(*) FROM meta WHERE key GLOB 'provider-trim/*'"), "0") << "the trim is over";
}

} // namespace
} // namespace korvo::host
