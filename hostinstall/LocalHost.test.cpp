/*
 * Runs LocalHost against real processes, with small shell scripts as hosts. The fixture's run()
 * writes the script, starts it and turns the loop until the wanted state or a time limit is
 * reached, then hands back the state and keeps the reason for the test to compare.
 */
#include "hostinstall/LocalHost.h"

#include "base/testing/TemporaryFolder.h"
#include "client/observe/WorkLoop.h"

#include <fstream>
#include <gtest/gtest.h>
#include <sys/stat.h>

namespace korvo {
namespace {

using namespace std::chrono_literals;

class LocalHostTest : public ::testing::Test {
protected:
    // A host that is a script; gives what becomes of it.
    LocalHost::State run(std::string script, LocalHost::State until)
    {
        const std::filesystem::path program = folder.path() / "host";
        // The stream is a temporary, so the file is written and closed before anything executes
        // it.
        std::ofstream(program) << "#!/bin/sh\n" << script;
        ::chmod(program.c_str(), 0700);
        LocalHost host(loop, {.program = program, .environment = {{"KORVO_TEST", "yes"}}, .log = folder.path() / "log"});
        host.start();
        Tasks tasks;
        const auto wait = [&]() -> Task<> {
            // Gives up after 1000 steps of 10 ms, about ten seconds; the test then fails on the
            // state instead of hanging.
            for (int step = 0; step < 1000 && host.state() != until; ++step)
                co_await pause(10ms);
            loop.stop();
        };
        tasks.start(wait());
        loop.run();
        reason = host.reason();
        return host.state();
    }

    testing::TemporaryFolder folder;
    SocketLoop loop;
    std::string reason;
};

TEST_F(LocalHostTest, TellsWhyOneDoesNotStart)
{
    EXPECT_EQ(run("echo The disk is full >&2; exit 1", LocalHost::State::Failed), LocalHost::State::Failed);
    EXPECT_EQ(reason, "The disk is full");
}

TEST_F(LocalHostTest, LeavesOneStoppedThatEndedOnPurpose)
{
    // The echoed value comes back as the reason, which shows that both the environment and the log
    // reach the host.
    EXPECT_EQ(run("echo $KORVO_TEST", LocalHost::State::Stopped), LocalHost::State::Stopped);
    EXPECT_EQ(reason, "yes");
}

TEST_F(LocalHostTest, StartsOneAgainThatCrashed)
{
    // The first run leaves a marker beside the script and kills itself; the second finds the
    // marker and exits with 0. Stopped is thus reached only through a restart.
    const std::string crashOnce = "[ -e \"$0.crashed\" ] && exit 0; touch \"$0.crashed\"; kill -9 $$";
    EXPECT_EQ(run(crashOnce, LocalHost::State::Stopped), LocalHost::State::Stopped);
}

} // namespace
} // namespace korvo
