/*
 * Tests how commits reach the disk, with real stores and a `Flushes` hook that stands in for the
 * flush call and can hold, count or fail it. Semaphores stop a flush at a known point, so a test
 * can look at the state between a commit and its flush without relying on time. A store opened
 * with `returnAtOnce` gets ahead of the disk while the thread runs, and `commitBarrier` lets it
 * catch up. Where a test doesn't call `start`, each commit flushes for itself.
 */
#include "base/testing/Flushes.h"
#include "database/testing/StoreTest.h"

#include <future>
#include <latch>
#include <semaphore>

namespace korvo {
namespace {

using korvo::testing::Flushes;

class Durable : public testing::StoreTest {
protected:
    std::unique_ptr<Store> store = open();

    void start(std::function<void()> wake = {})
    {
        ASSERT_TRUE(database.durability().start(open(Store::Access::readWrite), std::move(wake)));
    }
};

TEST_F(Durable, FlushesOnceForABurst)
{
    start();
    const auto loop = open(Store::Access::readWrite, Store::Commits::returnAtOnce);
    Durability& durability = database.durability();

    std::atomic<int> flushes = 0;
    std::binary_semaphore begun(0);
    std::binary_semaphore go(0);
    // Holds only the first flush until `go`. The counter is atomic because the hook runs on
    // whichever thread flushes.
    const Flushes slow([&](int file) {
        if (++flushes == 1) {
            begun.release();
            go.acquire();
        }
        return Flushes::reallyFlush(file);
    });

    ASSERT_TRUE(loop->execute(insertNote, "first"));
    // The first flush must have begun before the burst, or it could cover some of the ten commits
    // too.
    begun.acquire();
    for (int note = 0; note < 10; ++note)
        ASSERT_TRUE(loop->execute(insertNote, "burst")); // returns though a flush is under way
    EXPECT_LT(durability.durable(), durability.current());
    go.release();
    ASSERT_TRUE(loop->commitBarrier());
    // One flush for the first commit and one for the ten made while it was held: 2 rather than 11.
    EXPECT_EQ(flushes, 2);
    EXPECT_EQ(durability.durable(), durability.current());
}

TEST_F(Durable, WakesWhoeverAskedAfterTheFlush)
{
    std::binary_semaphore woken(0);
    start([&] { woken.release(); });
    const auto loop = open(Store::Access::readWrite, Store::Commits::returnAtOnce);
    std::binary_semaphore go(0);
    const Flushes slow([&](int file) {
        // Taking and giving back at once makes a gate of the semaphore: once it is opened, later
        // flushes pass as well.
        go.acquire();
        go.release();
        return Flushes::reallyFlush(file);
    });
    ASSERT_TRUE(loop->execute(insertNote, "a"));
    const auto generation = database.durability().current();
    // The flush still stands at the gate, so the answer is surely no, and asking is what orders
    // the wake.
    EXPECT_FALSE(database.durability().isDurableOrWake(generation));
    go.release();
    woken.acquire();
    EXPECT_TRUE(database.durability().isDurableOrWake(generation));
}

TEST_F(Durable, NeverPromisesAgainAfterAFailedFlush)
{
    std::binary_semaphore woken(0);
    start([&] { woken.release(); });
    const auto loop = open(Store::Access::readWrite, Store::Commits::returnAtOnce);
    ASSERT_TRUE(store->execute(insertNote, "safe"));
    // This store waits for its commits, so the generation read here is on disk and serves as the
    // mark that must not move later.
    const auto safe = database.durability().durable();
    {
        // Fails as the system's own call does, with -1 and `errno`, for as long as `broken` lives.
        const Flushes broken([](int) {
            errno = EIO;
            return -1;
        });
        EXPECT_EQ(store->execute(insertNote, "uncertain").error(), Error::StorageFlushFailed);
        // Nobody called `isDurableOrWake` here: a failure wakes without being asked.
        woken.acquire();
    }
    // The disk seems well again, but what it dropped is gone.
    EXPECT_TRUE(database.durability().lost());
    EXPECT_EQ(store->execute(insertNote, "x").error(), Error::StorageFlushFailed);
    EXPECT_EQ(loop->execute(insertNote, "x").error(), Error::StorageFlushFailed);
    EXPECT_EQ(loop->commitBarrier().error(), Error::StorageFlushFailed);
    // Later commits and flushes that would succeed must not move this on past the failure.
    EXPECT_EQ(database.durability().durable(), safe);

    database.durability().stop();
    // The loss belongs to the database and not to the thread or a connection, so a store opened
    // after `stop` is refused too.
    EXPECT_EQ(open(Store::Access::readWrite)->execute(insertNote, "x").error(), Error::StorageFlushFailed);
}

// No thread runs here, so the failure is met in the commit itself and has to be reported from
// there.
TEST_F(Durable, LosesItselfWhenSqliteMeetsTheFailure)
{
    {
        const Flushes broken([](int) {
            errno = EIO;
            return -1;
        });
        EXPECT_EQ(store->execute(insertNote, "uncertain").error(), Error::StorageFlushFailed);
    }
    // A commit that failed must not leave its transaction open on the connection.
    EXPECT_FALSE(store->inTransaction());
    EXPECT_EQ(open(Store::Access::readWrite)->execute(insertNote, "x").error(), Error::StorageFlushFailed);
}

TEST_F(Durable, FlushesWhatIsLeftWhenItStops)
{
    start();
    const auto loop = open(Store::Access::readWrite, Store::Commits::returnAtOnce);
    for (int note = 0; note < 5; ++note)
        ASSERT_TRUE(loop->execute(insertNote, "late"));
    // The five commits may have returned before their flush, so `stop` has to bring them to disk
    // before the thread ends.
    database.durability().stop();
    EXPECT_EQ(database.durability().durable(), database.durability().current());

    // From here on each commit flushes for itself.
    ASSERT_TRUE(loop->execute(insertNote, "alone"));
    // Without the thread even a `returnAtOnce` store has its commit on disk when the call returns.
    EXPECT_EQ(database.durability().durable(), database.durability().current());
}

TEST_F(Durable, NoticesThatItsLogWasTakenAway)
{
    start();
    // A removed file can still be written and flushed through descriptors that are open, but
    // nobody opening the database later would find it. So a flush that succeeds isn't enough here.
    std::filesystem::remove(database.path() + "-wal");
    EXPECT_EQ(store->execute(insertNote, "lost").error(), Error::StorageFlushFailed);
}

// Each writer writes 20 MB, and the log is to start over after some eight.
TEST_F(Durable, KeepsTheLogShortUnderSteadyWriting)
{
    const std::string tenPages(40'000, 'x');
    const auto write = [&] {
        // Each call has a connection of its own, because two of them run at the same time below.
        const auto own = open(Store::Access::readWrite);
        for (int note = 0; note < 500; ++note)
            own->execute(insertNote, tenPages).value();
    };
    write(); // each commit for itself
    EXPECT_LT(database.durability().figures().largestLogBytes, 8'000'000);

    start();
    auto other = std::async(std::launch::async, write);
    write();
    other.get();
    // Two writers now compete with the thread that copies the log back, so the bound is wider than
    // for a single one.
    EXPECT_LT(database.durability().figures().largestLogBytes, 14'000'000);
    // Three calls with 500 notes each: none may get lost when the log starts over.
    EXPECT_EQ(store->queryInteger(countNotes), 1500);
}

// The log has grown long and is to start over, which takes several flushes.
TEST_F(Durable, LetsTheEventLoopWriteDuringEveryFlush)
{
    start();
    const auto loop = open(Store::Access::readWrite, Store::Commits::returnAtOnce);
    std::latch written(1);
    std::binary_semaphore done(0);
    int left = 12;
    bool writing = false;
    bool heldUp = false;
    const Flushes watched([&](int file) {
        // The hook uses `loop` on the flushing thread, so no flush goes on before the main thread
        // is done with its own insert.
        written.wait();
        // The insert below can flush in turn and enter this hook again; `writing` lets that inner
        // flush pass straight through.
        if (!writing && left > 0) {
            // Only tries the lock, since waiting is just what the event loop must never have to do
            // during a flush.
            if (database.writer().try_lock()) {
                database.writer().unlock();
                writing = true; // which starts the log over, with a flush, if it can
                loop->execute(insertNote, "meanwhile").value();
                writing = false;
            } else {
                heldUp = true;
            }
            if (--left == 0)
                done.release();
        }
        return Flushes::reallyFlush(file);
    });
    ASSERT_TRUE(loop->execute(insertNote, std::string(10'000'000, 'x')));
    written.count_down();
    done.acquire();
    // Once `left` is 0 the hook no longer writes `heldUp`, and `done` orders the accesses, so a
    // plain bool is enough.
    EXPECT_FALSE(heldUp);
    database.durability().stop();
}

TEST_F(Durable, FlushesWithinATransactionThatTheThreadWaitsFor)
{
    start();
    const auto loop = open(Store::Access::readWrite, Store::Commits::returnAtOnce);
    std::binary_semaphore begun(0);
    std::binary_semaphore go(0);
    std::atomic<bool> first = true;
    const Flushes slow([&](int file) {
        // Only the first flush is held. Later ones must pass, among them the one that the barrier
        // makes.
        if (first.exchange(false)) {
            begun.release();
            go.acquire();
        }
        return Flushes::reallyFlush(file);
    });
    // Once this is on disk, the thread holds up the writers to shorten the log.
    ASSERT_TRUE(loop->execute(insertNote, std::string(10'000'000, 'x')));
    begun.acquire();
    // Committed after the held flush began, so there is still something left for the barrier to
    // bring to disk.
    ASSERT_TRUE(loop->execute(insertNote, "one more"));
    {
        const auto transaction = Transaction::begin(*store).value();
        go.release();
        // The thread may be waiting for this transaction to end. If the barrier waited for the
        // thread in turn, neither would get on, so it has to flush by itself.
        EXPECT_TRUE(store->commitBarrier());
        EXPECT_EQ(database.durability().durable(), database.durability().current());
    }
    // Comes after the block, as the thread may need the end of the transaction before it can
    // finish.
    database.durability().stop();
}

} // namespace
} // namespace korvo
