/*
 * Runs a real pool on a real event loop and steers it with promises: a job that waits for one
 * holds its lane until the test lets go. Results are added to a string on the loop's thread, which
 * is the test's own, so they arrive only while the test passes the loop and need no lock. A
 * promise that jobs wait for has to be set before the pool is destroyed, because that joins the
 * threads.
 */
#include "host/process/Workers.h"

#include "base/testing/SettableClock.h"
#include "base/EventLoop.h"

#include <future>
#include <gtest/gtest.h>

namespace korvo::host {
namespace {

class WorkersTest : public ::testing::Test {
protected:
    std::unique_ptr<EventLoop> loop = std::move(EventLoop::open(systemClock()).value());
    std::string results;

    // Work that waits for this promise, and then adds `name` to the results.
    void submit(Workers& workers, WorkerLane lane, std::shared_future<void> awaited, char name)
    {
        ASSERT_TRUE(workers.submit(
            lane,
            [awaited, name] {
                awaited.wait();
                return name;
            },
            [this](char done) { results += done; }));
    }

    void passUntil(std::size_t count)
    {
        // One pass may hand on several results, so there can be more than `count` afterwards.
        while (results.size() < count)
            ASSERT_TRUE(loop->pass(seconds(30)));
    }
};

TEST_F(WorkersTest, KeepsTheOrderInALaneAndLetsNoLaneWaitForAnother)
{
    std::promise<void> slow;
    const std::shared_future<void> held = slow.get_future().share();
    std::promise<void> atOnce;
    atOnce.set_value();
    const std::shared_future<void> open = atOnce.get_future().share();

    Workers workers(*loop);
    submit(workers, WorkerLane::Providers, held, 'a');
    submit(workers, WorkerLane::Providers, open, 'b');
    submit(workers, WorkerLane::Projects, open, 'c');
    // `b` could run at once but stands behind `a` in its lane, so `c` from the other lane is the
    // only result that can come.
    passUntil(1);
    EXPECT_EQ(results, "c");
    slow.set_value();
    passUntil(3);
    EXPECT_EQ(results, "cab");
}

TEST_F(WorkersTest, LetsGoAheadWhatAPersonWaitsFor)
{
    std::promise<void> begun;
    std::promise<void> slow;
    Workers workers(*loop);
    ASSERT_TRUE(workers.submit(
        WorkerLane::Providers,
        [&] {
            begun.set_value();
            slow.get_future().wait();
            return 'a';
        },
        [this](char done) { results += done; }));
    // Makes sure that `a` has left the queue. Otherwise `c` could be put in front of it and the
    // order would be `cab`.
    begun.get_future().wait();
    const auto add = [&](char name, WorkerTurn turn) {
        ASSERT_TRUE(workers.submit(
            WorkerLane::Providers, [=] { return name; }, [this](char done) { results += done; }, turn));
    };
    add('b', WorkerTurn::last);
    add('c', WorkerTurn::next);
    // The queue now holds `c` before `b`, though `b` came first.
    slow.set_value();
    passUntil(3);
    EXPECT_EQ(results, "acb");
}

TEST_F(WorkersTest, TakesNoMoreThanItCanKeep)
{
    std::promise<void> slow;
    const std::shared_future<void> held = slow.get_future().share();
    Workers workers(*loop);
    // One of these 64 runs and 63 wait, and all of them count.
    for (std::size_t count = 0; count < Workers::mostJobs; ++count)
        submit(workers, WorkerLane::Assets, held, 'x');
    // Uses another lane, which is empty, to show that the limit is for the whole pool.
    const auto tooMany = [&] { return workers.submit(WorkerLane::Providers, [] { return 0; }, [](int) {}); };
    EXPECT_EQ(tooMany().error(), Error::AssetBusy);
    slow.set_value();
    passUntil(1); // a result that was taken makes room
    EXPECT_TRUE(tooMany());
}

TEST_F(WorkersTest, KeepsAResultThatCantBeTakenYetAndItsPlace)
{
    korvo::testing::SettableClock clock;
    // The loop has to be replaced before the pool is made, as the pool keeps a reference to it.
    loop = std::move(EventLoop::open(clock).value());
    std::promise<void> slow;
    const std::shared_future<void> held = slow.get_future().share();
    Workers workers(*loop);
    bool isReady = false;
    int tries = 0;
    // Takes the result by reference and returns `Taken`, which makes `submit` keep the result for
    // further tries. `submit` gets a copy of this function, but the copy still counts in the same
    // `tries`.
    const auto take = [&](const std::unique_ptr<char>& result) {
        ++tries;
        if (!isReady)
            return Taken::notYet;
        results += *result;
        return Taken::yes;
    };
    ASSERT_TRUE(workers.submit(WorkerLane::Assets, [] { return std::make_unique<char>('a'); }, take));
    ASSERT_TRUE(workers.submit(WorkerLane::Assets, [] { return 'b'; }, [this](char done) { results += done; }));
    // Both jobs share a lane, so `a` was offered and refused once before `b` arrived.
    passUntil(1);
    EXPECT_EQ(results, "b") << "others go on";
    // Starts at 1 because the refused `a` still has its place: with these 63 the pool is full.
    for (std::size_t count = 1; count < Workers::mostJobs; ++count)
        submit(workers, WorkerLane::Assets, held, 'x');
    EXPECT_EQ(workers.submit(WorkerLane::Assets, [] { return 0; }, [](int) {}).error(), Error::AssetBusy);

    clock.advance(250);
    ASSERT_TRUE(loop->pass(0));
    // The clock stands still from here to the next pass, so although the result could be taken
    // now, it isn't offered and `tries` stays at 2.
    isReady = true;
    ASSERT_TRUE(loop->pass(0));
    EXPECT_EQ(tries, 2);
    clock.advance(250);
    ASSERT_TRUE(loop->pass(0));
    EXPECT_EQ(results, "ba");

    isReady = false; // and stays so until the end
    ASSERT_TRUE(workers.submit(WorkerLane::Imports, [] { return std::make_unique<char>('c'); }, take));
    // `a` took three tries, so the fourth is the first for `c`, which is refused and still kept
    // when the pool is destroyed.
    while (tries < 4)
        ASSERT_TRUE(loop->pass(seconds(30)));
    // Lets the held jobs end, as the pool's destructor waits for them.
    slow.set_value();
}

TEST_F(WorkersTest, SavesWhatPeopleSentBeforeItStops)
{
    int saved = 0;
    {
        Workers workers(*loop);
        // 50 jobs stay below the limit of 64, so none is refused. They share one lane and so one
        // thread, which is why a plain `int` will do for `saved`.
        for (int count = 0; count < 50; ++count)
            ASSERT_TRUE(workers.submit(
                WorkerLane::Assets, [&saved] { return ++saved; }, [this](int) { results += '!'; }));
    }
    EXPECT_EQ(saved, 50);
    // The results were posted before the pool ended. This pass runs what was posted, which finds
    // the pool stopping and calls no receiver.
    ASSERT_TRUE(loop->pass(0));
    EXPECT_EQ(results, ""); // whoever asked may be gone
}

} // namespace
} // namespace korvo::host
