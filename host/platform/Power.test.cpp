/*
 * Runs `Power` against the login service of the test bus and checks which locks it holds there.
 * Each event adds one letter to `told`, so one string shows which events came and in what order.
 * `runUntil` passes the loop until a condition holds; what a test checks without it must be true
 * as soon as the call returns.
 */
#include "host/platform/Power.h"

#include "base/testing/LoginService.h"
#include "base/testing/MessageBus.h"

#include <gtest/gtest.h>

namespace korvo::host {
namespace {

class PowerTest : public ::testing::Test {
protected:
    korvo::testing::LoginService logind{korvo::testing::MessageBus::ofThisProcess()};
    std::unique_ptr<EventLoop> loop = std::move(EventLoop::open(systemClock()).value());
    std::string told;
    std::unique_ptr<Power> power;

    void SetUp() override
    {
        auto opened = Power::open(*loop, {.sleeping = [this] { told += 's'; },
                                          .woken = [this] { told += 'w'; },
                                          .refused = [this] { told += 'r'; }});
        ASSERT_TRUE(opened);
        power = std::move(*opened);
        // The delay lock comes by way of the loop, so every test waits for it before it starts.
        runUntil([this] { return logind.held("sleep delay") == 1; });
    }

    template <class Condition>
    void runUntil(Condition holds)
    {
        const std::int64_t deadline = loop->now() + seconds(30);
        while (!holds()) {
            ASSERT_LT(loop->now(), deadline) << told;
            ASSERT_TRUE(loop->pass(milliseconds(20)));
        }
    }
};

TEST_F(PowerTest, KeepsTheComputerAwakeWhileItIsHeld)
{
    // Two calls before the lock is there and one after it must still add up to a single "idle
    // block".
    power->hold(true);
    power->hold(true);
    runUntil([&] { return power->isHeld(); });
    power->hold(true);
    EXPECT_EQ(logind.held("idle block"), 1u);
    power->hold(false);
    power->hold(false);
    EXPECT_EQ(logind.held("idle block"), 0u);
    EXPECT_EQ(told, "");
}

TEST_F(PowerTest, TheComputerSleepsWhenTheHostHasSettled)
{
    logind.tellSleep(true);
    runUntil([&] { return told == "s"; });
    // Telling of sleep gives nothing up by itself: the lock stays until `allowSleep`.
    EXPECT_EQ(logind.held("sleep delay"), 1u);
    power->allowSleep();
    EXPECT_EQ(logind.held("sleep delay"), 0u);
    logind.tellSleep(false);
    // After waking there must be a new delay lock, or the next sleep would not wait for the host.
    runUntil([&] { return told == "sw" && logind.held("sleep delay") == 1; });

    logind.tellSleep(true);
    runUntil([&] { return told == "sws"; });
    power.reset();
    EXPECT_EQ(logind.held("sleep delay"), 0u) << "the end of the host must not delay the sleep";
}

TEST_F(PowerTest, SaysOnceThatTheComputerCantBeKeptAwake)
{
    logind.refuseLocks(true);
    power->hold(true);
    runUntil([&] { return told == "r"; });
    EXPECT_FALSE(power->isHeld());
    logind.refuseLocks(false);
    // No `hold(false)` is needed in between: after a refusal, the same call asks again.
    power->hold(true);
    runUntil([&] { return power->isHeld(); });
    EXPECT_EQ(told, "r");
}

} // namespace
} // namespace korvo::host
