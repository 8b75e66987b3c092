#include "base/testing/LoginService.h"
#include "base/testing/MessageBus.h"
#include "core/testing/LocalClient.h"
#include "tests/testing/RunningHost.h"

#include <csignal>
#include <gtest/gtest.h>

namespace korvo {
namespace {

// The computer waits with its sleep until the daemon has settled, and no longer.
TEST(Sleep, WaitsForTheDaemonToSettle)
{
    const testing::MessageBus bus;
    testing::LoginService logind(bus);
    const testing::TemporaryFolder place;
    const std::string state = place / "state";
    std::vector<std::string> environment = bus.environment();
    environment.push_back("LC_ALL=C");
    testing::Program daemon({testing::builtProgram("korvo-host"), "--state-dir", state}, {.environment = environment});
    daemon.waitForLine("listening on " + state);

    // This wait also orders the test: once the delay lock is held the daemon has reached the login
    // service, so the count of 0 on the next line isn't just read too early.
    EXPECT_TRUE(logind.waitUntilHeld("sleep delay", 1));
    EXPECT_EQ(logind.held("idle block"), 0u) << "no agent works";
    // Announcing sleep has to bring the count from 1 to 0, which lets the computer go on;
    // announcing the return has to bring it back to 1, ready for the next sleep.
    logind.tellSleep(true);
    EXPECT_TRUE(logind.waitUntilHeld("sleep delay", 0));
    logind.tellSleep(false);
    EXPECT_TRUE(logind.waitUntilHeld("sleep delay", 1));

    const std::string reply = testing::LocalClient(state + "/host.sock").call(R"({"id":"1","op":"hello"})");
    EXPECT_TRUE(reply.starts_with(R"({"id":"1","ok":true)")) << reply;
    daemon.signal(SIGTERM);
    EXPECT_EQ(daemon.wait(), 0) << daemon.errors();
    // The lock taken after waking must not outlive the process.
    EXPECT_TRUE(logind.waitUntilHeld("sleep delay", 0));
}

TEST(Sleep, WaitsForAgentsAtWork)
{
    const testing::MessageBus bus;
    testing::LoginService logind(bus);
    testing::RunningHost host;
    host.serve({}, bus.environment());
    // The script is the opening alone. Nothing in it answers a prompt, so the turn begun by the
    // message below has no end and the agent counts as working.
    host.startAcp(std::string(testing::RunningHost::acpOpening()));
    EXPECT_EQ(logind.held("idle block"), 0u) << "it was told nothing yet";
    host.tell(R"("op":"session.message","data":"Think about it")");
    EXPECT_TRUE(logind.waitUntilHeld("idle block", 1));
}

} // namespace
} // namespace korvo
