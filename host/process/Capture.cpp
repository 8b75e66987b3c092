#include "host/process/Capture.h"

#include "base/FileDescriptor.h"
#include "base/Secret.h"

#include <csignal>
#include <fcntl.h>
#include <poll.h>
#include <spawn.h>
#include <sys/syscall.h>
#include <sys/wait.h>
#include <unistd.h>

namespace korvo::host {
namespace {

using Clock = std::chrono::steady_clock;
using std::chrono::milliseconds;
using namespace std::chrono_literals;

constexpr std::size_t largestPiece = 16384;
constexpr int notExecuted = 127;

std::vector<char*> pointersTo(const std::vector<std::string>& texts)
{
    std::vector<char*> pointers;
    for (const std::string& text : texts)
        pointers.push_back(const_cast<char*>(text.c_str()));
    pointers.push_back(nullptr);
    return pointers;
}

// What the new process sets up for itself before it becomes the program.
class SpawnSettings {
public:
    SpawnSettings(const CaptureRequest& request, int output)
    {
        posix_spawn_file_actions_init(&actions_);
        posix_spawn_file_actions_addfchdir_np(&actions_, request.folder);
        posix_spawn_file_actions_addopen(&actions_, STDIN_FILENO, "/dev/null", O_RDONLY, 0);
        posix_spawn_file_actions_adddup2(&actions_, output, STDOUT_FILENO);
        if (request.withErrors)
            posix_spawn_file_actions_adddup2(&actions_, output, STDERR_FILENO);
        else
            posix_spawn_file_actions_addopen(&actions_, STDERR_FILENO, "/dev/null", O_WRONLY, 0);
        posix_spawn_file_actions_addclosefrom_np(&actions_, STDERR_FILENO + 1);

        posix_spawnattr_init(&attributes_);
        sigset_t none;
        sigset_t ordinary;
        sigemptyset(&none);
        sigemptyset(&ordinary);
        for (const int signal : {SIGINT, SIGTERM, SIGHUP, SIGPIPE, SIGCHLD})
            sigaddset(&ordinary, signal);
        posix_spawnattr_setsigmask(&attributes_, &none);
        posix_spawnattr_setsigdefault(&attributes_, &ordinary);
        posix_spawnattr_setflags(&attributes_, POSIX_SPAWN_SETSID | POSIX_SPAWN_SETSIGMASK | POSIX_SPAWN_SETSIGDEF);
    }
    ~SpawnSettings()
    {
        posix_spawn_file_actions_destroy(&actions_);
        posix_spawnattr_destroy(&attributes_);
    }
    SpawnSettings(const SpawnSettings&) = delete;
    SpawnSettings& operator=(const SpawnSettings&) = delete;

    const posix_spawn_file_actions_t* actions() const { return &actions_; }
    const posix_spawnattr_t* attributes() const { return &attributes_; }

private:
    posix_spawn_file_actions_t actions_;
    posix_spawnattr_t attributes_;
};

// A running program. When the object goes, so does everything in the program's session that still runs.
class Helper {
public:
    Helper(pid_t id) : id_(id), ended_(static_cast<int>(::syscall(SYS_pidfd_open, id, 0))) {}
    ~Helper() { end(); }
    Helper(const Helper&) = delete;
    Helper& operator=(const Helper&) = delete;

    int descriptor() const { return ended_.get(); } // readable once it has ended

    // Its status as `waitpid` tells it.
    int end()
    {
        if (id_ > 0) {
            ::kill(-id_, SIGKILL); // Its id is its own until it is waited for; its own status stands if it has ended.
            while (::waitpid(id_, &status_, 0) < 0 && errno == EINTR) {
            }
            id_ = -1;
        }
        return status_;
    }

private:
    pid_t id_;
    FileDescriptor ended_;
    int status_ = 0;
};

// Hands on what the program writes until it has ended and nobody can write any more.
Captured listen(const Helper& helper, int pipe, const CaptureRequest& request, const CaptureOutput& output)
{
    const auto deadline = Clock::now() + request.timeout;
    std::size_t allowed = request.outputLimit;
    Secret<largestPiece> piece; // some programs print keys
    pollfd awaited[] = {{pipe, POLLIN, 0}, {helper.descriptor(), POLLIN, 0}};
    while (awaited[0].fd >= 0 || awaited[1].fd >= 0) {
        const auto left = std::chrono::ceil<milliseconds>(deadline - Clock::now());
        if (left <= 0ms)
            return Captured::timedOut;
        const int ready = ::poll(awaited, std::size(awaited), static_cast<int>(left.count()));
        if (ready < 0 && errno != EINTR)
            return Captured::failed;
        if (ready <= 0)
            continue;
        if (awaited[1].revents != 0)
            awaited[1].fd = -1;
        if (awaited[0].revents == 0)
            continue;
        // One byte more than allowed tells that there is more.
        const ssize_t length = ::read(pipe, piece.mutableBytes().data(), std::min(largestPiece, allowed + 1));
        if (length < 0 && errno != EINTR)
            return Captured::failed;
        if (length == 0)
            awaited[0].fd = -1;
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
                 std::optional<int>& exitStatus)
{
    exitStatus.reset();
    if (request.program.empty() || request.arguments.empty() || request.outputLimit == 0 || request.timeout < 1ms ||
        request.timeout > longest)
        return Captured::failed;

    int ends[2];
    if (::pipe2(ends, O_CLOEXEC) != 0)
        return Captured::failed;
    const FileDescriptor reading(ends[0]);
    FileDescriptor writing(ends[1]);
    const SpawnSettings settings(request, writing.get());
    pid_t id = -1;
    const int refused = ::posix_spawn(&id, request.program.c_str(), settings.actions(), settings.attributes(),
                                      pointersTo(request.arguments).data(), pointersTo(request.environment).data());
    if (refused == EAGAIN || refused == ENOMEM)
        return Captured::failed;
    if (refused != 0) {
        exitStatus = notExecuted;
        return Captured::exitedBadly;
    }
    writing.reset();

    Helper helper(id);
    const Captured heard = helper.descriptor() < 0 ? Captured::failed : listen(helper, reading.get(), request, output);
    const int status = helper.end();
    if (heard != Captured::done)
        return heard;
    if (WIFEXITED(status))
        exitStatus = WEXITSTATUS(status);
    return exitStatus == 0 ? Captured::done : Captured::exitedBadly;
}

std::vector<std::string> ownEnvironment()
{
    std::vector<std::string> environment;
    for (char** variable = environ; *variable; ++variable)
        environment.emplace_back(*variable);
    return environment;
}

} // namespace

Captured korvo_host_capture(const CaptureRequest& request, const CaptureOutput& output)
{
    std::optional<int> ignored;
    return capture(request, 5s, output, ignored);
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
