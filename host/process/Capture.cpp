/*
 * Starts a program under a keeper, hands its output to a callback while it runs, and turns its end
 * into one result. The public functions differ in timeout, account lock and environment, and meet
 * in `capture`. That gives the writing end of a pipe to the keeper and lets `listen` wait for the
 * pipe, the keeper and the host's stop together. `Helper` owns the keeper's process meanwhile;
 * ending it yields the status, so that comes after listening.
 */
#include "host/process/Capture.h"

#include "base/FileDescriptor.h"
#include "base/Secret.h"
#include "host/platform/Signals.h"
#include "host/platform/StateEntries.h"
#include "host/process/AgentEnvironment.h"
#include "host/process/Confinement.h"
#include "host/process/Keeper.h"
#include "host/process/Session.h"

#include <csignal>
#include <fcntl.h>
#include <poll.h>
#include <sys/syscall.h>
#include <sys/wait.h>
#include <unistd.h>

namespace korvo::host {
namespace {

using Clock = std::chrono::steady_clock;
using std::chrono::milliseconds;
using namespace std::chrono_literals;

constexpr std::size_t largestPiece = 16384;

// A running program. When the object goes, so does everything in the program's session that still runs.
class Helper {
public:
    // A pidfd becomes readable when its process ends and takes no status away, so `listen` can
    // poll it beside the pipe. If it can't be opened, `capture` skips listening but still ends the
    // keeper.
    explicit Helper(pid_t keeper) : keeper_(keeper), ended_(static_cast<int>(::syscall(SYS_pidfd_open, keeper, 0))) {}
    ~Helper() { end(); }
    Helper(const Helper&) = delete;
    Helper& operator=(const Helper&) = delete;

    int descriptor() const { return ended_.get(); } // readable once it has ended

    // Its status as `waitpid` tells it.
    int end()
    {
        // Only the first call does the work; the destructor's call after that of `capture` finds
        // -1 here.
        if (keeper_ > 0) {
            // Its id is its own until it is waited for, and its status stands if it has ended.
            ::kill(keeper_, SIGTERM);
            siginfo_t ended{};
            // WNOWAIT only looks, so that the `waitpid` below still finds the keeper and its
            // status.
            while (::waitid(P_PID, static_cast<id_t>(keeper_), &ended, WEXITED | WNOWAIT) != 0 && errno == EINTR) {
            }
            // One that was killed has left its session behind, which has its id until that is taken.
            if (ended.si_code != CLD_EXITED && !freezeAndKill(keeper_))
                sweepSession(keeper_, SIGKILL);
            while (::waitpid(keeper_, &status_, 0) < 0 && errno == EINTR) {
            }
            keeper_ = -1;
        }
        return status_;
    }

private:
    pid_t keeper_;
    FileDescriptor ended_;
    int status_ = 0;
};

// Hands on what the program writes until it has ended and nobody can write any more.
Captured listen(const Helper& helper, int pipe, const CaptureRequest& request, const CaptureOutput& output)
{
    // Fixed once, so that neither a trickle of output nor an interrupted wait gives the program
    // more time.
    const auto deadline = Clock::now() + request.timeout;
    std::size_t allowed = request.outputLimit;
    Secret<largestPiece> piece; // some programs print keys
    // Nobody looks at what the third entry reports. It just wakes the poll, and the check at the
    // top of the loop does the rest.
    pollfd awaited[] = {{pipe, POLLIN, 0}, {helper.descriptor(), POLLIN, 0}, {korvo_host_stop_descriptor(), POLLIN, 0}};
    // Both must be over: output can still lie in the pipe when the keeper has ended, and a program
    // can close its output long before it ends.
    while (awaited[0].fd >= 0 || awaited[1].fd >= 0) {
        // Rounded up: with 0.4 ms left it still waits 1 ms, where rounding down would give 0 and
        // time out early.
        const auto left = std::chrono::ceil<milliseconds>(deadline - Clock::now());
        if (left <= 0ms || korvo_host_stopping())
            return Captured::timedOut;
        const int ready = ::poll(awaited, std::size(awaited), static_cast<int>(left.count()));
        if (ready < 0 && errno != EINTR)
            return Captured::failed;
        if (ready <= 0)
            continue;
        // An ended process stays readable, and the poll would return at once again and again. It
        // passes over a negative descriptor.
        if (awaited[1].revents != 0)
            awaited[1].fd = -1;
        if (awaited[0].revents == 0)
            continue;
        // One byte more than allowed tells that there is more.
        const ssize_t length = ::read(pipe, piece.mutableBytes().data(), std::min(largestPiece - 1, allowed) + 1);
        if (length < 0 && errno != EINTR)
            return Captured::failed;
        if (length == 0)
            awaited[0].fd = -1;
        // With 100 allowed, up to 101 bytes are asked for. 101 end it here and none of them is
        // handed on; 100 are handed on and leave 0, after which a single byte is too much.
        if (length > static_cast<ssize_t>(allowed))
            return Captured::tooMuchOutput;
        if (length > 0) {
            output(piece.bytes().first(static_cast<std::size_t>(length)));
            allowed -= static_cast<std::size_t>(length);
        }
    }
    return Captured::done;
}

Captured capture(const CaptureRequest& request, milliseconds longest, const CaptureOutput& output,
                 std::optional<int>& exitStatus, int credentialLock = -1)
{
    // Cleared before the checks, so that a refused request doesn't leave the status of an earlier
    // run.
    exitStatus.reset();
    if (request.program.empty() || request.arguments.empty() || request.outputLimit == 0 || request.timeout < 1ms ||
        request.timeout > longest)
        return Captured::failed;

    int ends[2];
    if (::pipe2(ends, O_CLOEXEC) != 0)
        return Captured::failed;
    const FileDescriptor reading(ends[0]);
    FileDescriptor writing(ends[1]);
    const auto keeper = startKept({.program = request.program,
                                   .arguments = request.arguments,
                                   .environment = request.environment,
                                   .folderDescriptor = request.folder,
                                   .output = writing.get(),
                                   .errors = request.withErrors ? writing.get() : -1,
                                   .endsAlike = true,
                                   .credentialLock = credentialLock});
    if (!keeper)
        return Captured::failed;
    // With a writing end still open in the host, the pipe would never end and `listen` would go on
    // until the timeout.
    writing.reset();

    Helper helper(*keeper);
    const Captured heard = helper.descriptor() < 0 ? Captured::failed : listen(helper, reading.get(), request, output);
    // Needed also when listening gave up, as this is what stops the program then. After `done` the
    // keeper has already ended and just its status is fetched.
    const int status = helper.end();
    if (heard != Captured::done)
        return heard;
    // `endsAlike` lets the keeper die by the signal that ended the program. The status then stays
    // empty, which doesn't equal 0, and the result is `exitedBadly`.
    if (WIFEXITED(status))
        exitStatus = WEXITSTATUS(status);
    return exitStatus == 0 ? Captured::done : Captured::exitedBadly;
}

} // namespace

Captured korvo_host_capture(const CaptureRequest& request, const CaptureOutput& output)
{
    std::optional<int> ignored;
    return capture(request, 5s, output, ignored);
}

Captured korvo_host_capture_scoped(const CaptureRequest& request, const std::string& account,
                                   const CaptureOutput& output)
{
    if (isSessionConfined())
        return Captured::confined;
    const auto lock = korvo_host_account_lock(account);
    if (!lock)
        return lock.error() == Error::Busy ? Captured::credentialsBusy : Captured::failed;
    std::optional<int> ignored;
    // The keeper holds the lock until it ends, so the account stays taken while the program is
    // being ended, even if the host goes first.
    return capture(request, 5s, output, ignored, lock->get());
}

Captured korvo_host_run(const CaptureRequest& request, const CaptureOutput& output, std::optional<int>& exitStatus)
{
    return capture(request, 180s, output, exitStatus);
}

Captured korvo_host_run_store_key(const std::string& action, const std::string& account, int folder,
                                  const CaptureOutput& output, std::size_t outputLimit, std::optional<int>& exitStatus)
{
    // This very program, even if another version lies in its place by now.
    return capture({.program = "/proc/self/exe",
                    .arguments = {"korvo-host", "store-key-helper", action, account},
                    .environment = ownEnvironment(),
                    .folder = folder,
                    .outputLimit = outputLimit,
                    .timeout = 10s},
                   10s, output, exitStatus);
}

} // namespace korvo::host
