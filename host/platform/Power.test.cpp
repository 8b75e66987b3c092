#include "host/platform/Power.h"

#include "base/testing/BusService.h"
#include "base/testing/MessageBus.h"

#include <array>
#include <fcntl.h>
#include <gtest/gtest.h>
#include <map>
#include <poll.h>
#include <systemd/sd-bus.h>
#include <unistd.h>

namespace korvo::host {
namespace {

// Plays the login service. A lock is a pipe, and lies open here as long as the host holds its end.
class PowerTest : public ::testing::Test {
protected:
    const korvo::testing::MessageBus& bus = korvo::testing::MessageBus::ofThisProcess();
    std::map<std::string, std::vector<FileDescriptor>> locks; // by "what mode"
    bool refuses = false;
    korvo::testing::BusService logind{
        bus.address(), "org.freedesktop.login1", "/org/freedesktop/login1", {{"Inhibit", [this](sd_bus_message* call) {
                                                                                  return inhibit(call);
                                                                              }}}};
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
        runUntil([this] { return held("sleep delay") == 1; });
    }

    int inhibit(sd_bus_message* call)
    {
        const char* what = nullptr;
        const char* who = nullptr;
        const char* why = nullptr;
        const char* mode = nullptr;
        std::array<int, 2> ends{};
        if (refuses || sd_bus_message_read(call, "ssss", &what, &who, &why, &mode) < 0 ||
            ::pipe2(ends.data(), O_CLOEXEC) != 0)
            return -EACCES;
        locks[fmt::format("{} {}", what, mode)].emplace_back(ends[0]);
        const FileDescriptor given(ends[1]);
        return sd_bus_reply_method_return(call, "h", given.get());
    }

    void tellSleep(bool sleeping)
    {
        logind.run([&](sd_bus* connection) {
            sd_bus_emit_signal(connection, "/org/freedesktop/login1", "org.freedesktop.login1.Manager",
                               "PrepareForSleep", "b", int{sleeping});
        });
    }

    // How many locks of this kind the host holds now.
    std::size_t held(const std::string& kind)
    {
        std::size_t count = 0;
        logind.run([&](sd_bus*) {
            for (const FileDescriptor& lock : locks[kind]) {
                pollfd end{.fd = lock.get(), .events = POLLIN, .revents = 0};
                count += ::poll(&end, 1, 0) == 0;
            }
        });
        return count;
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
    power->hold(true);
    power->hold(true);
    runUntil([&] { return power->isHeld(); });
    power->hold(true);
    EXPECT_EQ(held("idle block"), 1u);
    power->hold(false);
    power->hold(false);
    EXPECT_EQ(held("idle block"), 0u);
    EXPECT_EQ(told, "");
}

TEST_F(PowerTest, TheComputerSleepsWhenTheHostHasSettled)
{
    tellSleep(true);
    runUntil([&] { return told == "s"; });
    EXPECT_EQ(held("sleep delay"), 1u);
    power->allowSleep();
    EXPECT_EQ(held("sleep delay"), 0u);
    tellSleep(false);
    runUntil([&] { return told == "sw" && held("sleep delay") == 1; });

    tellSleep(true);
    runUntil([&] { return told == "sws"; });
    power.reset();
    EXPECT_EQ(held("sleep delay"), 0u) << "the end of the host must not delay the sleep";
}

TEST_F(PowerTest, SaysOnceThatTheComputerCantBeKeptAwake)
{
    logind.run([&](sd_bus*) { refuses = true; });
    power->hold(true);
    runUntil([&] { return told == "r"; });
    EXPECT_FALSE(power->isHeld());
    logind.run([&](sd_bus*) { refuses = false; });
    power->hold(true);
    runUntil([&] { return power->isHeld(); });
    EXPECT_EQ(told, "r");
}

} // namespace
} // namespace korvo::host
