/*
 * Checks when the app's database answers and what it leaves in the file. The tests send functions
 * to the store's thread with `ask`, which gives a future, or `wait`, which gives the result. Four
 * of the five put their own function in place of the flush to hold, fail or count it. Where
 * flushes are held or counted, a first read comes before that, so that whatever the first use
 * flushes stays out of it.
 */
#include "base/testing/Flushes.h"
#include "client/store/testing/AppStoreTest.h"

#include <semaphore>

namespace korvo {
namespace {

using testing::Flushes;

class AppDatabaseTest : public testing::AppStoreTest {
protected:
    static constexpr Sql insertTurn = "INSERT INTO voice_call_turns(conversation,turn_index,speaker,recorded_at,text) "
                                      "VALUES('c',?,'person',1,'words')";
    static constexpr Sql countTurns = "SELECT COUNT(*) FROM voice_call_turns";

    static auto add(int turn)
    {
        return [turn](Store& store) { return store.execute(insertTurn, turn); };
    }
    static auto count()
    {
        return [](Store& store) { return store.queryInteger(countTurns); };
    }
    static bool isReady(const auto& answer)
    {
        return answer.wait_for(std::chrono::seconds(0)) == std::future_status::ready;
    }

    AppDatabase& database() { return **store; }
};

TEST_F(AppDatabaseTest, AnswersWithNothingThatIsNotOnDisk)
{
    ASSERT_EQ(store->wait(database().read(count())), 0);
    std::binary_semaphore disk(0);
    const Flushes held([&](int file) {
        // Takes the permit and hands it on, so that the one release below lets this flush and
        // later ones through.
        disk.acquire();
        disk.release();
        return Flushes::reallyFlush(file);
    });
    const auto written = store->ask(database().write(add(1)));
    // This sees turn 1, which isn't on disk yet, so its answer has to wait as well.
    const auto seen = store->ask(database().read(count()));
    // Answers come in order, so an early one of these two would be here by now.
    EXPECT_EQ(store->wait(database().note(add(2))), 1);
    EXPECT_FALSE(isReady(written));
    EXPECT_FALSE(isReady(seen));
    disk.release();
    written.wait();
    seen.wait();
    EXPECT_EQ(store->wait(database().read(count())), 2);
}

TEST_F(AppDatabaseTest, NeverCallsSavedWhatNoFlushBrought)
{
    ASSERT_TRUE(store->wait(database().write(add(1))));
    {
        const Flushes failing([](int) {
            errno = EIO;
            return -1;
        });
        EXPECT_EQ(store->wait(database().write(add(2))).error(), Error::StorageFlushFailed);
    }
    // Flushes work again by now, yet the failure sticks, for reads too: what the failed one should
    // have brought may be lost. Only opening anew ends it.
    EXPECT_EQ(store->wait(database().write(add(3))).error(), Error::StorageFlushFailed);
    EXPECT_EQ(store->wait(database().read(count())).error(), Error::StorageFlushFailed);
    restart();
    // A fresh number, as turn 2 may be in the file in spite of its error.
    EXPECT_TRUE(store->wait(database().write(add(4))));
}

TEST_F(AppDatabaseTest, UndoesWhatEndsWithAnError)
{
    const auto fail = [](Store& store) -> Outcome {
        TRY(store.execute(insertTurn, 1));
        return Error::InvalidArgument;
    };
    EXPECT_EQ(store->wait(database().write(fail)).error(), Error::InvalidArgument);
    EXPECT_EQ(store->wait(database().note(fail)).error(), Error::InvalidArgument);
    EXPECT_FALSE(store->wait(database().read(add(1)))) << "reading can't write";
    EXPECT_EQ(store->wait(database().read(count())), 0);
}

TEST_F(AppDatabaseTest, FlushesWhatAnotherProcessCommitted)
{
    std::atomic<int> flushes = 0;
    ASSERT_EQ(store->wait(database().read(count())), 0);
    Database file(path);
    // A connection through a `Database` of its own acts as the other process. Its first commit
    // comes before the counting starts.
    const auto other = Store::open(file, Store::Access::readWrite).value();
    ASSERT_TRUE(other->execute(insertTurn, 1));

    const Flushes counted([&](int descriptor) { return ++flushes, Flushes::reallyFlush(descriptor); });
    EXPECT_EQ(store->wait(database().read(count())), 1);
    EXPECT_EQ(flushes, 1);
    // Nothing was committed in between, so there is nothing to flush again.
    EXPECT_EQ(store->wait(database().read(count())), 1);
    EXPECT_EQ(flushes, 1);
    ASSERT_TRUE(other->execute(insertTurn, 2));
    const int before = flushes; // the other connection's own
    EXPECT_EQ(store->wait(database().write(count())), 2) << "a write that only looked";
    EXPECT_EQ(flushes, before + 1);
}

TEST_F(AppDatabaseTest, FlushesOnceForABurst)
{
    ASSERT_EQ(store->wait(database().read(count())), 0);
    std::atomic<int> flushes = 0;
    std::binary_semaphore disk(0);
    const Flushes held([&](int file) {
        // Just the first flush waits, as the test releases once.
        if (++flushes == 1)
            disk.acquire();
        return Flushes::reallyFlush(file);
    });
    std::vector<std::future<Result<std::int64_t>>> answers;
    for (int turn = 1; turn <= 50; ++turn)
        answers.push_back(store->ask(database().write(add(turn))));
    // A note doesn't wait for the disk, and functions run in order, so its answer means that the
    // 50 writes have run. They gathered behind the held flush, and one more covers them.
    ASSERT_TRUE(store->wait(database().note([](Store&) { return Outcome(); })));
    disk.release();
    for (auto& answer : answers)
        EXPECT_TRUE(answer.get());
    EXPECT_LE(flushes, 2);
}

} // namespace
} // namespace korvo
