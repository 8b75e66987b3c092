#include "host/serve/SleepGuard.h"

#include "base/testing/SettableClock.h"

#include <gtest/gtest.h>

namespace korvo::host {
namespace {

TEST(SleepGuard, KeepsTheComputerAwakeForWorkAndHalfAnHourAfterIt)
{
    korvo::testing::SettableClock clock;
    const auto loop = std::move(EventLoop::open(clock).value());
    bool held = false;
    int allowed = 0;
    SleepGuard guard(*loop, {.hold = [&](bool on) { held = on; }, .allowSleep = [&] { ++allowed; }});
    const auto after = [&](std::int64_t milliseconds) {
        clock.advance(milliseconds);
        ASSERT_TRUE(loop->pass(0));
    };

    guard.sleeping();
    guard.woken();
    EXPECT_FALSE(held) << "no agent has ever worked";
    EXPECT_EQ(allowed, 1);

    guard.agentsAreWorking(true);
    EXPECT_TRUE(held);
    guard.agentsAreWorking(false);
    after(1'799'999);
    EXPECT_TRUE(held);
    after(1);
    EXPECT_FALSE(held);

    // A sleep that comes all the same gets its time to settle, and no lock stands in its way.
    guard.agentsAreWorking(true);
    guard.sleeping();
    EXPECT_FALSE(held);
    after(749);
    EXPECT_EQ(allowed, 1);
    after(1);
    EXPECT_EQ(allowed, 2);
    EXPECT_TRUE(held);

    // What was refused is tried again, but not at once.
    held = false;
    guard.refused();
    after(59'999);
    EXPECT_FALSE(held);
    after(1);
    EXPECT_TRUE(held);
}

} // namespace
} // namespace korvo::host
