#include "base/testing/Program.h"

#include "base/testing/TemporaryFolder.h"

#include <gtest/gtest.h>

#include <csignal>
#include <fcntl.h>
#include <poll.h>
#include <sys/stat.h>

namespace korvo::testing {
namespace {

TEST(Program, TalksWithARealProgram)
{
    Program program({"sh", "-c", "echo ready $WHO; echo trouble >&2; cat; exit 3"}, {.environment = {"WHO=us"}});
    EXPECT_EQ(program.readLine(), "ready us");
    program.waitForError("trouble");

    // More than the pipes hold, so that both sides must read while they write.
    const std::string large(1 << 20, 'x');
    program.write("first\nsecond\n" + large);
    EXPECT_EQ(program.waitForLine("second"), "second");
    program.closeInput();
    EXPECT_EQ(program.readToEnd(), large);
    EXPECT_EQ(program.readLine(), std::nullopt);
    EXPECT_EQ(program.wait(), 3);
}

TEST(Program, TellsWhatItWaitedForInVain)
{
    Program program({"cat"}, {.patience = std::chrono::milliseconds(1)});
    EXPECT_THROW(program.readLine(), std::runtime_error);
    program.signal(SIGTERM);
    Program gone({"true"});
    EXPECT_THROW(gone.waitForLine("anything"), std::runtime_error);
    EXPECT_EQ(Program({"/nowhere/at-all"}).wait(), 127);
}

TEST(Program, LeavesNothingRunning)
{
    const TemporaryFolder folder;
    ASSERT_EQ(::mkfifo((folder / "alive").c_str(), 0600), 0);
    const FileDescriptor alive(::open((folder / "alive").c_str(), O_RDONLY | O_NONBLOCK));
    {
        // The program ends by itself, while its child holds on to the pipe.
        Program program({"sh", "-c", "exec 3>alive; sleep 1000 &"}, {.folder = folder.path()});
        EXPECT_EQ(program.wait(), 0);
        pollfd held{alive.get(), 0, 0};
        EXPECT_EQ(::poll(&held, 1, 0), 0);
    }
    // The pipe hangs up when its last writer has ended.
    pollfd hangup{alive.get(), 0, 0};
    EXPECT_EQ(::poll(&hangup, 1, 30'000), 1);
}

} // namespace
} // namespace korvo::testing
