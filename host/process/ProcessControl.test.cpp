#include "host/process/ProcessControl.h"

#include "host/process/Session.h"
#include "host/process/testing/Agent.h"

#include <csignal>
#include <gtest/gtest.h>

namespace korvo::host {
namespace {

using korvo::testing::Agent;
using korvo::testing::waitUntil;

SessionStart terminal(const std::string& script)
{
    return {.program = {.program = "/bin/sh", .arguments = {"sh", "-c", script}, .folder = "/"},
            .connection = Connection::terminal};
}

ProgramStart stream(const std::string& script)
{
    return terminal(script).program;
}

TEST(ProcessControl, TypesIntoATerminalWhileSomebodyReadsIt)
{
    Agent agent(korvo_host_spawn_session(terminal("stty -echo; echo ready; read line; echo got $line; stty size; "
                                                  "stty raw; echo raw; read line; exit 0")));
    agent.readUntil("ready");
    EXPECT_EQ(korvo_host_input_limit(agent.connection()).value(), 1000u);
    ASSERT_TRUE(korvo_host_resize(agent.connection(), 120, 40));
    const auto written = korvo_host_pty_write(agent.connection(), asBytes("it\n"));
    ASSERT_TRUE(written);
    EXPECT_EQ(written->bytes, 3u);
    EXPECT_FALSE(written->detached);
    EXPECT_NE(agent.readUntil("raw").find("got it\r\n40 120"), std::string::npos);
    EXPECT_EQ(korvo_host_input_limit(agent.connection()).value(), 4096u);
    ASSERT_TRUE(korvo_host_pty_write(agent.connection(), asBytes("\n")));
    EXPECT_EQ(agent.wait(), 0);
    EXPECT_EQ(korvo_host_pty_write(agent.connection(), asBytes("x")).error(), Error::SessionFailed);
}

TEST(ProcessControl, InterruptsTheForegroundJob)
{
    Agent agent(korvo_host_spawn_session(terminal("trap 'echo interrupted; exit 4' INT; echo ready; read line")));
    agent.readUntil("ready");
    ASSERT_TRUE(korvo_host_interrupt(agent.connection()));
    agent.readUntil("interrupted");
    EXPECT_EQ(agent.wait(), 4);
}

TEST(ProcessControl, TellsHowAnAgentEnded)
{
    {
        Agent agent(korvo_host_spawn_stream(stream("trap 'exit 7' TERM; echo ready; while :; do read line; done")));
        agent.readUntil("ready");
        EXPECT_EQ(korvo_host_reap(agent.process()).value(), std::nullopt);
        ASSERT_TRUE(korvo_host_stop(agent.process()));
        EXPECT_EQ(agent.wait(), 7);
        EXPECT_EQ(korvo_host_reap(agent.process()).error(), Error::ProviderExited);
    }
    Agent deaf(korvo_host_spawn_stream(stream("trap '' TERM HUP INT; echo ready; while :; do read line; done")));
    deaf.readUntil("ready");
    ASSERT_TRUE(korvo_host_kill(deaf.process()));
    EXPECT_EQ(deaf.wait(), 137);
    Agent killed(korvo_host_spawn_stream(stream("kill -9 $$")));
    EXPECT_EQ(killed.wait(), 128 + SIGKILL);
}

TEST(ProcessControl, AKilledKeeperLeavesNothingBehind)
{
    Agent agent(korvo_host_spawn_stream(stream("(trap '' TERM HUP; while :; do sleep 1000; done) & echo ready; wait")));
    agent.readUntil("ready");
    const auto below = processesBelow(agent.process());
    ASSERT_GE(below.size(), 2u);
    ASSERT_EQ(::kill(agent.process(), SIGKILL), 0);
    EXPECT_EQ(agent.wait(), 137);
    for (const ProcessSnapshot& process : below)
        EXPECT_FALSE(korvo_host_process_snapshot(process.identity.id)) << process.identity.id;
}

// A guardian that has lost its daemon hears nothing, and its agent goes on.
class DeafGuardian final : public GuardianHandles {
public:
    bool manages(pid_t) override { return true; }
    pid_t guardianOf(int) override { return 0; }
    Outcome send(pid_t, GuardianAction) override { return Error::SessionFailed; }
    Result<std::optional<int>> reap(pid_t) override { return exitStatus; }

    std::optional<int> exitStatus;
};

TEST(ProcessControl, DoesNotCallARunningAgentTerminated)
{
    DeafGuardian guardian;
    korvo_host_control_guardians_with(&guardian);
    const Outcome running = korvo_host_terminate(1000, {});
    guardian.exitStatus = 0;
    const Outcome ended = korvo_host_terminate(1000, {});
    korvo_host_control_guardians_with(nullptr);
    EXPECT_EQ(running.error(), Error::SessionFailed);
    EXPECT_TRUE(ended);
}

TEST(BudgetHold, StopsASessionAndWakesOnlyWhatItStopped)
{
    Agent agent(
        korvo_host_spawn_stream(stream("sleep 1000 & kill -STOP $!; echo ready; read line; echo $line; read line")));
    agent.readUntil("ready");
    const auto standing = [&] {
        std::size_t count = 0;
        for (const ProcessSnapshot& process : processesBelow(agent.process()))
            count += process.isStopped();
        return count;
    };
    waitUntil([&] { return standing() == 1; });
    BudgetList held;
    EXPECT_TRUE(korvo_host_budget_hold(agent.process(), held).value());
    waitUntil([&] { return standing() == 2; });
    EXPECT_EQ(held.size(), 1u);
    EXPECT_FALSE(korvo_host_budget_hold(agent.process(), held).value());

    agent.write("on\n");
    ASSERT_TRUE(korvo_host_budget_release(held));
    EXPECT_EQ(agent.readUntil("\n"), "on\n");
    EXPECT_EQ(standing(), 1u) << "what stood still before was woken";

    // A paused session can be stopped all the same.
    EXPECT_TRUE(korvo_host_budget_hold(agent.process(), held).value());
    ASSERT_TRUE(korvo_host_stop(agent.process()));
    EXPECT_EQ(agent.wait(), 128 + SIGTERM);
    EXPECT_TRUE(korvo_host_budget_release(held)) << "they are gone, which is no failure";
    EXPECT_EQ(korvo_host_budget_hold(::getpid() == ::getsid(0) ? 1 : ::getpid(), held).error(), Error::InvalidArgument);
}

} // namespace
} // namespace korvo::host
