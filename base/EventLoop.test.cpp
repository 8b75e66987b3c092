/*
 * Runs an EventLoop over real socket pairs and a clock that the tests set forward themselves, so
 * that timers need no waiting. Callbacks append characters to `calls`, and a test compares that
 * string after single passes to see who was called, how often and in what order. Only the last
 * test lets the loop run until it is stopped, because its work comes from another thread.
 */
#include "base/EventLoop.h"

#include "base/testing/SettableClock.h"

#include <array>
#include <gtest/gtest.h>
#include <string>
#include <sys/socket.h>
#include <thread>
#include <unistd.h>

namespace korvo {
namespace {

struct SocketPair {
    SocketPair()
    {
        std::array<int, 2> ends{};
        // Non-blocking, so that a test can fill `near` by writing until a write fails; a blocking
        // socket would hang there.
        EXPECT_EQ(::socketpair(AF_UNIX, SOCK_STREAM | SOCK_NONBLOCK, 0, ends.data()), 0);
        near = FileDescriptor(ends[0]);
        far = FileDescriptor(ends[1]);
    }
    FileDescriptor near;
    FileDescriptor far;
};

class EventLoopTest : public ::testing::Test {
protected:
    korvo::testing::SettableClock clock;
    std::unique_ptr<EventLoop> loop = std::move(EventLoop::open(clock).value());
    std::string calls;

    void pass() { ASSERT_TRUE(loop->pass(0)); }
};

TEST_F(EventLoopTest, TellsOnlyWhatIsWantedOfADescriptor)
{
    SocketPair pair;
    auto watch = loop->watch(pair.near.get(), Readiness::readable, [&](Readiness ready) {
        calls += has(ready, Readiness::readable) ? 'r' : '-';
        calls += has(ready, Readiness::writable) ? 'w' : '-';
        calls += has(ready, Readiness::closed) ? 'c' : '-';
    });
    ASSERT_TRUE(watch);
    pass();
    EXPECT_EQ(calls, "");
    ASSERT_EQ(::write(pair.far.get(), "x", 1), 1);
    pass();
    EXPECT_EQ(calls, "r--");
    watch->want(Readiness::writable);
    pass();
    // A new wish replaces the old one: the unread byte is not told again, so the second call adds
    // `-w-` to the first `r--`.
    EXPECT_EQ(calls, "r---w-");
    watch->want(Readiness::readable | Readiness::edges);
    calls.clear();
    pass();
    pass(); // the byte still lies there, but is no news
    EXPECT_EQ(calls, "r--");
    watch->want(Readiness::none);
    pair.far.reset();
    calls.clear();
    pass();
    pass();
    // One call adds three characters, so the two passes may bring one call at most.
    EXPECT_LE(calls.size(), 3u) << "a closed connection that nobody asks about must not keep the loop busy";
}

TEST_F(EventLoopTest, AWriterIsNotWokenByTheEndOfTheOthersOutput)
{
    SocketPair pair;
    // With the buffer full, the socket is not writable, so a call after the shutdown could only
    // come from the end of input.
    while (::write(pair.near.get(), "x", 1) == 1) {}
    auto watch = loop->watch(pair.near.get(), Readiness::writable, [&](Readiness) { calls += 'w'; });
    ASSERT_EQ(::shutdown(pair.far.get(), SHUT_WR), 0);
    pass();
    EXPECT_EQ(calls, "");
    pair.far.reset();
    pass();
    EXPECT_EQ(calls, "w") << "but by the end of the connection";
}

TEST_F(EventLoopTest, AWatchMayEndItselfAndOthersInItsCall)
{
    SocketPair one;
    SocketPair other;
    EventLoop::Watch first;
    EventLoop::Watch second;
    // Takes the watches by reference, since they are filled only afterwards. Both sockets are
    // writable in the first pass, so whichever call comes first must also keep the other from
    // coming.
    const auto endBoth = [&](Readiness) {
        calls += 'x';
        first.end();
        second.end();
    };
    first = std::move(loop->watch(one.near.get(), Readiness::writable, endBoth).value());
    second = std::move(loop->watch(other.near.get(), Readiness::writable, endBoth).value());
    pass();
    pass();
    EXPECT_EQ(calls, "x");
    // The next watch takes the same place and must not get the old one's events.
    first = std::move(loop->watch(one.near.get(), Readiness::readable, [&](Readiness) { calls += 'y'; }).value());
    pass();
    EXPECT_EQ(calls, "x");
}

TEST_F(EventLoopTest, TimersCallOnceInTheirOrder)
{
    auto late = loop->timer([&] { calls += 'b'; });
    auto early = loop->timer([&] { calls += 'a'; });
    auto never = loop->timer([&] { calls += '!'; });
    late.at(loop->now() + milliseconds(20));
    early.at(loop->now() + milliseconds(10));
    never.at(loop->now() + milliseconds(5));
    never.cancel();
    pass();
    EXPECT_EQ(calls, "");
    clock.advance(30);
    pass();
    EXPECT_EQ(calls, "ab");
    clock.advance(30);
    pass();
    EXPECT_EQ(calls, "ab");
}

TEST_F(EventLoopTest, ATimerThatSetsItselfAgainLeavesTimeForOthers)
{
    // `soon` inside the call must mean the next pass. If it counted for the running one, `pass`
    // would never return.
    EventLoop::Timer again = loop->timer([&] {
        calls += 't';
        again.soon();
    });
    again.soon();
    pass();
    EXPECT_EQ(calls, "t");
    pass();
    EXPECT_EQ(calls, "tt");
}

TEST_F(EventLoopTest, OtherThreadsWakeItWithWork)
{
    // The thread may post before `run` begins or while it waits. The stop is itself posted work,
    // behind the first piece, so `run` can't return before both are done.
    std::jthread worker([&] {
        loop->post([&] { calls += '1'; });
        loop->post([&] {
            calls += '2';
            loop->stop();
        });
    });
    ASSERT_TRUE(loop->run());
    EXPECT_EQ(calls, "12");
}

} // namespace
} // namespace korvo
