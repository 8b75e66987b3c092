/*
 * Runs real shells and small programs through the capture functions and compares result, output
 * and exit status. `shell` fills in what a case leaves open and gathers the pieces in a `Heard`.
 * The cases about leftover processes watch a named pipe from outside: it hangs up when the last
 * process that has it open for writing is gone, which shows that the leftover no longer runs.
 */
#include "host/process/Capture.h"

#include "base/FileDescriptor.h"
#include "base/testing/TemporaryFolder.h"
#include "host/platform/StateEntries.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <poll.h>
#include <sys/stat.h>

namespace korvo::host {
namespace {

using namespace std::chrono_literals;
namespace testing = korvo::testing;

struct Heard {
    Captured result;
    std::string output;
    std::optional<int> exitStatus;
};

// Runs a shell command.
Heard shell(const std::string& command, CaptureRequest request = {})
{
    request.program = "/bin/sh";
    request.arguments = {"sh", "-c", command};
    const FileDescriptor folder = openEntry(AT_FDCWD, "/", O_RDONLY | O_DIRECTORY);
    request.folder = folder.get();
    // Zero means that the case gave none, as `capture` refuses a limit or timeout of 0.
    if (request.outputLimit == 0)
        request.outputLimit = 100;
    if (request.timeout == 0ms)
        request.timeout = 30s;
    Heard heard;
    // Pieces are joined as they come, and those of a program that fails later are kept too.
    heard.result = korvo_host_run(request, [&](Bytes piece) { heard.output += asText(piece); }, heard.exitStatus);
    return heard;
}

// The two `printf` cases stand on both sides of the limit of 100 bytes: exactly 100 pass, and 101
// are refused without being handed on.
TEST(Capture, TellsHowAProgramEnded)
{
    const struct {
        const char* command;
        Captured result;
        std::optional<int> exitStatus;
        std::string output;
    } cases[] = {
        {"echo hello; echo trouble >&2", Captured::done, 0, "hello\n"},
        {"echo half; exit 2", Captured::exitedBadly, 2, "half\n"},
        {"kill -9 $$", Captured::exitedBadly, std::nullopt, ""},
        {"cat", Captured::done, 0, ""}, // nothing to read
        {"printf %0100d 0", Captured::done, 0, std::string(100, '0')},
        {"printf %0101d 0", Captured::tooMuchOutput, std::nullopt, ""},
    };
    for (const auto& each : cases) {
        const Heard heard = shell(each.command);
        EXPECT_EQ(heard.result, each.result) << each.command;
        EXPECT_EQ(heard.exitStatus, each.exitStatus) << each.command;
        EXPECT_EQ(heard.output, each.output) << each.command;
    }
    EXPECT_EQ(shell("echo trouble >&2", {.withErrors = true}).output, "trouble\n");
    // `HOME` adds nothing, because the program gets the environment in the request and not that of
    // the test.
    EXPECT_EQ(shell("echo $ONLY$HOME", {.environment = {"ONLY=this"}}).output, "this\n");
}

TEST(Capture, EndsAllThatAProgramLeavesRunning)
{
    // In the first case the keeper is told to end and clears its session itself. In the second it
    // is dead and the shell dies with it, so the `sleep` is left for `Helper::end` to find.
    const struct {
        const char* command; // behind one that runs on
        std::chrono::milliseconds timeout;
        Captured result;
    } cases[] = {
        {"wait", 300ms, Captured::timedOut},
        {"kill -9 $PPID; wait", 30s, Captured::exitedBadly}, // its keeper, which was to end them
    };
    for (const auto& each : cases) {
        const testing::TemporaryFolder folder;
        const std::string pipe = folder / "pipe";
        ASSERT_EQ(::mkfifo(pipe.c_str(), 0600), 0);
        // Opened before the shell starts, because opening a named pipe for writing waits for a
        // reader. With O_NONBLOCK this side doesn't wait for a writer.
        const FileDescriptor reading = openEntry(AT_FDCWD, pipe, O_RDONLY | O_NONBLOCK);
        // The `sleep` keeps descriptor 3 while the shell closes its own, so the hangup speaks for
        // the `sleep` alone.
        const std::string command = fmt::format("exec 3> {}; sleep 1000 >&3 & exec 3>&-; {}", pipe, each.command);
        EXPECT_EQ(shell(command, {.timeout = each.timeout}).result, each.result) << each.command;
        // The pipe closes when the last of its writers is gone.
        pollfd closed = {reading.get(), POLLIN, 0};
        // Nothing is ever written to the pipe, so what ends this wait is the hangup, which poll
        // reports without being asked.
        ASSERT_EQ(::poll(&closed, 1, 30'000), 1);
        EXPECT_NE(closed.revents & POLLHUP, 0) << each.command;
    }
}

// `setsid -f` takes the second shell out of the program's session. It stays below the keeper all
// the same, which has made itself the one that orphans among its descendants fall to.
TEST(Capture, EndsWhatLeftTheSessionOfAProgramThatIsDone)
{
    const testing::TemporaryFolder folder;
    const std::string pipe = folder / "pipe";
    ASSERT_EQ(::mkfifo(pipe.c_str(), 0600), 0);
    const FileDescriptor reading = openEntry(AT_FDCWD, pipe, O_RDONLY | O_NONBLOCK);
    // The shell ends only when the other one has the pipe open.
    const Heard heard = shell("mkfifo " + pipe + "2; setsid -f sh -c 'exec 3> " + pipe + "; : > " + pipe +
                              "2; exec sleep 1000'; read x < " + pipe + "2; echo done");
    // The runaway has inherited the captured output as well, so listening can't come to its end
    // before that process is gone.
    EXPECT_EQ(heard.result, Captured::done);
    EXPECT_EQ(heard.output, "done\n");
    pollfd closed = {reading.get(), POLLIN, 0};
    ASSERT_EQ(::poll(&closed, 1, 30'000), 1);
    EXPECT_NE(closed.revents & POLLHUP, 0);
}

TEST(Capture, TakesTurnsWithAnAccountsCredentials)
{
    const testing::TemporaryFolder account;
    const FileDescriptor root = openEntry(AT_FDCWD, "/", O_RDONLY | O_DIRECTORY);
    // Both limits are at their edge: 0 bytes would be refused, and so would 5001 ms.
    const CaptureRequest request{.program = "/bin/true",
                                 .arguments = {"true"},
                                 .folder = root.get(),
                                 .outputLimit = 1,
                                 .timeout = 5000ms};
    {
        // The test holds the lock itself, and the request is turned away instead of waiting. The
        // end of the block gives the lock back for the next call.
        const auto lock = korvo_host_account_lock(account.path());
        ASSERT_TRUE(lock);
        EXPECT_EQ(korvo_host_capture_scoped(request, account.path(), [](Bytes) {}), Captured::credentialsBusy);
    }
    EXPECT_EQ(korvo_host_capture_scoped(request, account.path(), [](Bytes) {}), Captured::done);
    EXPECT_EQ(korvo_host_capture_scoped(request, "", [](Bytes) {}), Captured::failed);
}

TEST(Capture, RefusesWhatCantBeRun)
{
    std::optional<int> status;
    const FileDescriptor folder = openEntry(AT_FDCWD, "/", O_RDONLY | O_DIRECTORY);
    // 5001 ms is one too many for `korvo_host_capture` but well within the 3 minutes of
    // `korvo_host_run`, so the same request is refused by one and started by the other.
    CaptureRequest request{.program = "/no/such/program",
                           .arguments = {"program"},
                           .folder = folder.get(),
                           .outputLimit = 1,
                           .timeout = 5001ms};
    EXPECT_EQ(korvo_host_capture(request, [](Bytes) {}), Captured::failed); // longer than anyone may wait
    EXPECT_EQ(korvo_host_run(request, [](Bytes) {}, status), Captured::exitedBadly);
    // The keeper did start; it was its child that found nothing to execute and ended with 127,
    // which the keeper passed on.
    EXPECT_EQ(status, 127);
    request.outputLimit = 0;
    EXPECT_EQ(korvo_host_run(request, [](Bytes) {}, status), Captured::failed);
}

} // namespace
} // namespace korvo::host
