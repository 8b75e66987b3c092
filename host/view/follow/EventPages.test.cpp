/*
 * Fills one session's history in a store, then reads it in pages to check where pages end, what a
 * pruned history reports and which damage is refused. The fixture's read() is the way in for all
 * tests, which change the tables through the same store. The first test passes each batch to a
 * Replica, so that a reader of batches judges them, and not a comparison of bytes.
 */
#include "host/view/follow/EventPages.h"

#include "base/Clock.h"
#include "core/records/replica/Replica.h"
#include "host/request/figures/ServiceFigures.h"
#include "host/request/figures/StageTimes.h"
#include "host/session/testing/SessionTest.h"
#include "host/view/testing/StoredEvents.h"

namespace korvo::host {
namespace {

class EventPagesTest : public testing::SessionTest {
protected:
    Result<EventPage> read(std::uint64_t after)
    {
        // A page's batch lies in the arena, so it has to be used before the next read.
        arena.reset();
        return pages.read(session, after, arena);
    }

    const core::SessionTarget session = addSession(7);
    ByteFigures bytes;
    StageTimes times;
    EventPages pages{*store, systemClock(), bytes, times};
    Arena arena;
};

TEST_F(EventPagesTest, GivesClientsEachEventOnceAndInOrder)
{
    testing::storeEvents(*store, session, 40, asBytes("hello"));
    testing::storeEvents(*store, session, 5, ByteVector(8'000));
    testing::storeEvents(*store, session, 1, ByteVector(core::maximumEventData), "terminal");

    core::Replica replica(1);
    core::CursorTable::Work work;
    ASSERT_TRUE(replica.bind(session, 0));
    std::vector<std::uint64_t> cursors;
    while (cursors.empty() || cursors.back() < 46) {
        const EventPage page = read(cursors.empty() ? 0 : cursors.back()).value();
        core::Replica::Token token;
        ASSERT_TRUE(replica.prepare(session.host, page.batch, token, work));
        ASSERT_TRUE(replica.commit(token));
        ASSERT_EQ(replica.cursor(session).value(), page.cursor);
        EXPECT_EQ(page.hasMore(), page.cursor < 46);
        cursors.push_back(page.cursor);
    }
    // Events 1 to 40 are small, 41 to 45 have 8,000 bytes each, and 46 has the most that is
    // allowed. So the pages hold 32 small ones, the other eight with one of 8,000 bytes, two, two,
    // and the largest alone.
    EXPECT_EQ(cursors, (std::vector<std::uint64_t>{32, 41, 43, 45, 46})) << "as many as fit";

    const EventPage last = read(46).value();
    EXPECT_TRUE(last.batch.empty());
    EXPECT_EQ(last.cursor, 46u);
    EXPECT_EQ(read(47).error(), Error::InvalidCursor);
    EXPECT_EQ(read(std::uint64_t{1} << 63).error(), Error::InvalidCursor);
}

TEST_F(EventPagesTest, TellsWhatWasPruned)
{
    testing::storeEvents(*store, session, 12);
    testing::pruneEvents(*store, session, 10);
    // Event 10 is the last one gone: a client at 9 would miss it, while one at 10 goes on with 11
    // and 12.
    EXPECT_TRUE(read(9)->history.arePruned(9));
    EXPECT_TRUE(read(9)->batch.empty());
    EXPECT_FALSE(read(10)->history.arePruned(10));
    EXPECT_EQ(read(10)->cursor, 12u);
    EXPECT_EQ(writeHistoryPruned(arena, std::nullopt, session, 9, read(9)->history).value(),
              R"({"id":null,"ok":false,"error":"HistoryPruned","target":{"host":")" + session.host.text() +
                  R"(","session":")" + session.session.text() + R"(","incarnation":")" + session.incarnation.text() +
                  R"("},"reset_after":10,"requested_after":9,"first_retained":11})");
}

TEST_F(EventPagesTest, RefusesAHistoryThatNobodyCouldRead)
{
    struct Damage {
        Sql change;
        Error error;
    };
    const Damage damages[] = {
        {"UPDATE events SET kind='other' WHERE sequence=2", Error::CorruptStorage},
        {"UPDATE events SET data='AAA' WHERE sequence=2", Error::InvalidPadding},
        {"UPDATE events SET data='A*==' WHERE sequence=2", Error::InvalidEncoding},
        {"UPDATE events SET message=X'01' WHERE sequence=2", Error::CorruptStorage},
        {"DELETE FROM events WHERE sequence=2", Error::CorruptStorage},
        {"DELETE FROM events", Error::CorruptStorage},
        {"UPDATE sessions SET retained_from=0", Error::CorruptStorage},
        {"UPDATE sessions SET incarnation='another'", Error::WrongTarget},
    };
    testing::storeEvents(*store, session, 3, asBytes("x"));
    for (const Damage& damage : damages) {
        // It's not committed, so each damage ends with its turn and the next one meets three sound
        // events again.
        auto undone = Transaction::begin(*store).value();
        store->execute(damage.change).value();
        EXPECT_EQ(read(0).error(), damage.error) << damage.change.view();
    }

    // One that is too large for any page would be asked for again and again.
    testing::storeEvents(*store, session, 1, ByteVector(core::maximumEventData + 1));
    // The page stops before event 4, so the sound ones still reach the client. Only a read that
    // has to begin with event 4 fails.
    EXPECT_EQ(read(0)->cursor, 3u);
    EXPECT_EQ(read(3).error(), Error::CorruptStorage);
}

} // namespace
} // namespace korvo::host
