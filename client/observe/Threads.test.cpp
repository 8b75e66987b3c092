/*
 * Sends tasks over real threads and checks that they come back, that their owner or a whole thread
 * may go while they wait, and that nothing they held is left over. The test's own thread steps or
 * runs the window's loop, while two socket loops and two workers run beside it. An atomic step
 * number tells the test how far a task has come, and a counter of live objects shows whether every
 * closure and frame has been released.
 */
#include "client/observe/Property.h"
#include "client/observe/SocketLoop.h"
#include "client/observe/WorkLoop.h"
#include "client/observe/Workers.h"

#include <gtest/gtest.h>

namespace korvo {
namespace {

using namespace std::chrono_literals;

// What a task holds while it waits; all of it must be gone in the end.
struct Held {
    static inline std::atomic<int> count = 0;
    Held() { ++count; }
    // With a copy constructor declared there is no move constructor, so a move counts up too, and
    // each destructor has its match.
    Held(const Held&) { ++count; }
    ~Held() { --count; }
};

class ThreadsTest : public ::testing::Test {
protected:
    // The highest number that `travel` puts into `reached`.
    static constexpr int steps = 7;

    // From the window's thread to the store's, on to the client's, to a worker, and back.
    Task<std::string> travel()
    {
        const Held held;
        reached = 1;
        std::string way = co_await on(store, [this, held]() -> Task<std::string> {
            reached = 2;
            std::string there = co_await on(client, [this, held]() -> Task<std::string> {
                reached = 3;
                co_await pause(1us);
                reached = 4;
                co_return "client";
            });
            reached = 5;
            co_return there + ", store";
        });
        reached = 6;
        way += co_await on(workers, [this, held] {
            reached = 7;
            return std::string(", worker");
        });
        co_return way + ", window";
    }

    // Members go in reverse order: workers and store end while the client that the store's tasks
    // use is still there, and the window goes last, as answers are posted to it.
    WorkLoop window;
    std::atomic<int> reached = 0;
    LoopThread client;
    LoopThread store;
    Workers workers{2};
};

TEST_F(ThreadsTest, ATaskGoesAroundAndComesBack)
{
    std::string way;
    const auto follow = [&]() -> Task<> {
        way = co_await travel();
        window.stop();
    };
    Tasks owner;
    owner.start(follow());
    window.run();
    EXPECT_EQ(way, "client, store, worker, window");
}

TEST_F(ThreadsTest, ItsOwnerMayGoAtEachStep)
{
    // Which thread gets ahead differs from run to run, so each of the 7 steps is tried 50 times,
    // 350 in all.
    for (int round = 0; round < 50; ++round)
        for (int step = 1; step <= steps; ++step) {
            reached = 0;
            bool hasArrived = false;
            // Declared before `owner`, as the coroutine reads its captures through this closure,
            // which must outlive the frame.
            const auto follow = [&]() -> Task<> {
                co_await travel();
                hasArrived = true;
            };
            Tasks owner;
            owner.start(follow());
            // Step 1 is reached inside `start`. Step 6 comes only when this loop runs the store's
            // answer, so the wait has to run it, not just look.
            while (reached < step)
                window.runReady();
            owner.stop();
            // At step 7 the worker may already have answered and the task may have ended. So the
            // check is that nothing changes after the stop, not that it never arrived.
            const bool arrivedBefore = hasArrived;
            window.runReady();
            EXPECT_EQ(hasArrived, arrivedBefore);
        }
    while (Held::count > 0) // what had begun elsewhere goes on to its end
        window.runReady();
}

TEST(Threads, EndWithWhatWaitsOnThem)
{
    WorkLoop window;
    Tasks tasks;
    std::vector<Result<int>> results;
    {
        LoopThread client;
        std::atomic<int> waiting = 0;
        const auto follow = [&](std::chrono::nanoseconds time) -> Task<> {
            results.push_back(co_await outcome(on(client, [&waiting, time, held = Held()]() -> Task<int> {
                const Held there;
                ++waiting;
                co_await pause(time);
                co_await answered<void>([&](Answer<void> answer) {
                    Loop::current().postAfter(1h, [answer = std::move(answer)]() mutable { answer({}); });
                });
                co_return 1;
            })));
        };
        tasks.start(follow(0ns));
        tasks.start(follow(1h));
        // Both tasks must have begun on the client before it goes, so that the end of its loop
        // finds them waiting there.
        while (waiting < 2)
            std::this_thread::yield();
    }
    // The client's loop has destroyed the two frames by now. Their dropped answers said Canceled,
    // which was posted here and is only now handed to the waiting tasks.
    window.runReady();
    EXPECT_EQ(results.size(), 2u);
    EXPECT_EQ(results.back().error(), Error::Canceled);
    EXPECT_EQ(Held::count, 0);
}

TEST_F(ThreadsTest, EachThreadHasPropertiesOfItsOwn)
{
    Property<int> here;
    int told = 0;
    Watcher watcher([&] { told = watcher.read([&] { return here(); }); });
    watcher.read([&] { return here(); });
    const auto follow = [&]() -> Task<> {
        const int there = co_await on(client, []() -> Task<int> {
            Property<int> count;
            int heard = 0;
            Watcher other([&] { heard = other.read([&] { return count(); }); });
            other.read([&] { return count(); });
            for (int next = 1; next <= 1000; ++next) {
                count = next;
                co_await pause(0ns);
            }
            co_return heard;
        });
        EXPECT_EQ(there, 1000);
        window.stop();
    };
    Tasks tasks;
    tasks.start(follow());
    for (int next = 1; next <= 1000; ++next) {
        here = next;
        window.runReady();
        EXPECT_EQ(told, next);
    }
    // If the task ended during the steps above, its stop is still noted in the loop, and this
    // returns at once.
    window.run();
}

TEST_F(ThreadsTest, RefusesAPropertyOnAnotherThread)
{
    // The fixture already has threads running, and a bare fork would carry over only the calling
    // one. This style starts the test program anew for the child.
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    Property<int> here;
    EXPECT_DEATH(std::thread([&] { here = 1; }).join(), "changed by another thread");
}

TEST(Workers, GiveUpWhatHasNotBegun)
{
    WorkLoop loop;
    Tasks tasks;
    std::vector<Result<int>> results;
    {
        Workers workers(1);
        auto note = std::make_shared<int>();
        std::atomic<bool> hasBegun = false;
        const auto first = [&, isKept = std::weak_ptr(note)]() -> Task<> {
            results.push_back(co_await outcome(on(workers, [&hasBegun, isKept] {
                hasBegun = true;
                hasBegun.notify_one();
                // Runs until the note is gone, which only the second, still queued work holds. The
                // workers must therefore drop their queue before they join, or this would never
                // end.
                while (!isKept.expired())
                    std::this_thread::yield();
                return 1;
            })));
        };
        const auto second = [&](std::shared_ptr<int> kept) -> Task<> {
            results.push_back(co_await outcome(on(workers, [kept = std::move(kept)] { return 2; })));
        };
        tasks.start(first());
        tasks.start(second(std::move(note)));
        // Without this wait the first work could still be in the queue when the workers go, and
        // would be canceled as well.
        hasBegun.wait(false);
    }
    loop.runReady();
    ASSERT_EQ(results.size(), 2u);
    // Canceled stands first, as dropping the queued work is what lets the running one finish with
    // 1.
    EXPECT_EQ(results[0].error(), Error::Canceled);
    EXPECT_EQ(results[1].value(), 1);
}

} // namespace
} // namespace korvo
