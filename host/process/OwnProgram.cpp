/*
 * Starts a fresh copy of the running program, turns this process into another one, and puts it in
 * front of its terminal. For a new copy, the child's descriptors, signals and session are all
 * settled in SpawnSettings before one posix_spawn. To become another program, an open file is
 * first compared with its path and then run by its descriptor, so that a file put under the path
 * later isn't run instead.
 */
#include "host/process/OwnProgram.h"

#include "base/FileDescriptor.h"

#include <cerrno>
#include <csignal>
#include <fcntl.h>
#include <spawn.h>
#include <sys/stat.h>
#include <unistd.h>

namespace korvo::host {
namespace {

class SpawnSettings {
public:
    // The copies get numbers from the length of the list upwards. For {1, 0} they lie at 2 or
    // above, so filling place 0 can't destroy the descriptor meant for place 1.
    explicit SpawnSettings(std::span<const int> descriptors)
    {
        const int count = static_cast<int>(descriptors.size());
        posix_spawn_file_actions_init(&actions_);
        // Out of the way first, so that none is overwritten before it has its place.
        for (const int descriptor : descriptors)
            moved_.emplace_back(descriptor < 0 ? -1 : ::fcntl(descriptor, F_DUPFD_CLOEXEC, count));
        for (int place = 0; place < count; ++place) {
            const auto index = static_cast<std::size_t>(place);
            // Only a negative entry may become /dev/null. A copy that failed makes the settings
            // incomplete, and startOwnProgram gives up.
            complete_ = complete_ && (descriptors[index] < 0 || moved_[index]);
            if (moved_[index])
                posix_spawn_file_actions_adddup2(&actions_, moved_[index].get(), place);
            else
                posix_spawn_file_actions_addopen(&actions_, place, "/dev/null", O_RDWR, 0);
        }
        posix_spawn_file_actions_addclosefrom_np(&actions_, count);

        posix_spawnattr_init(&attributes_);
        sigset_t signals;
        sigemptyset(&signals);
        posix_spawnattr_setsigmask(&attributes_, &signals);
        // Ignored signals would stay ignored across the exec, so all go back to their default; the
        // empty mask above does the same for blocked ones.
        sigfillset(&signals);
        posix_spawnattr_setsigdefault(&attributes_, &signals);
        posix_spawnattr_setflags(&attributes_, POSIX_SPAWN_SETSID | POSIX_SPAWN_SETSIGMASK | POSIX_SPAWN_SETSIGDEF);
    }
    ~SpawnSettings()
    {
        posix_spawn_file_actions_destroy(&actions_);
        posix_spawnattr_destroy(&attributes_);
    }
    SpawnSettings(const SpawnSettings&) = delete;
    SpawnSettings& operator=(const SpawnSettings&) = delete;

    bool complete() const { return complete_; }
    const posix_spawn_file_actions_t* actions() const { return &actions_; }
    const posix_spawnattr_t* attributes() const { return &attributes_; }

private:
    // Must stay open until posix_spawn returns, as the child duplicates from these numbers.
    std::vector<FileDescriptor> moved_;
    bool complete_ = true;
    posix_spawn_file_actions_t actions_;
    posix_spawnattr_t attributes_;
};

} // namespace

std::vector<char*> pointersTo(const std::vector<std::string>& texts)
{
    // The pointers borrow from `texts`, which must outlive them and stay unchanged.
    std::vector<char*> pointers;
    for (const std::string& text : texts)
        pointers.push_back(const_cast<char*>(text.c_str()));
    pointers.push_back(nullptr);
    return pointers;
}

Result<pid_t> startOwnProgram(const std::vector<std::string>& arguments, const std::vector<std::string>& environment,
                              std::span<const int> descriptors)
{
    const SpawnSettings settings(descriptors);
    pid_t process = -1;
    if (!settings.complete() || ::posix_spawn(&process, "/proc/self/exe", settings.actions(), settings.attributes(),
                                              pointersTo(arguments).data(), pointersTo(environment).data()) != 0)
        return Error::SystemResources;
    return process;
}

bool controlTerminal()
{
    ::setpgid(0, 0);
    ::signal(SIGTTOU, SIG_IGN); // which would stop whoever takes the terminal from behind
    const bool controls = ::tcsetpgrp(STDIN_FILENO, ::getpid()) == 0;
    ::signal(SIGTTOU, SIG_DFL);
    return controls;
}

bool stillNames(const char* path, int file)
{
    struct stat named;
    struct stat open;
    if (::stat(path, &named) != 0 || ::fstat(file, &open) != 0)
        return false;
    // While `file` is open its inode can't be reused, so a replacement under the same path differs
    // here.
    return named.st_dev == open.st_dev && named.st_ino == open.st_ino && named.st_mode == open.st_mode &&
           named.st_nlink == open.st_nlink;
}

// A script opened with close-on-exec fails with ENOENT, because its interpreter would find the
// descriptor closed. Only then is the flag cleared and the exec tried again.
void execute(const char* program, int executable, char** arguments)
{
    if (executable < 0) {
        ::execve(program, arguments, environ);
        return;
    }
    if (!stillNames(program, executable)) {
        errno = ESTALE;
        return;
    }
    ::execveat(executable, "", arguments, environ, AT_EMPTY_PATH);
    // A script's interpreter opens it by this descriptor.
    if (errno == ENOENT && ::fcntl(executable, F_SETFD, 0) == 0)
        ::execveat(executable, "", arguments, environ, AT_EMPTY_PATH);
}

} // namespace korvo::host
