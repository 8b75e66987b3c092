/*
 * Keeps the one `ProcessRegistry` of this process and tells by file locks whether a daemon, an
 * offline command or a guardian is at work. Beginning takes "host.processes" alone, turns it to
 * shared and opens or makes the folder "processes". An offline command takes the same lock alone
 * and then counts the guardians in that folder. While the folder is being made, the state
 * directory itself is locked, which is how others notice.
 */
#include "host/platform/ProcessRegistry.h"

#include "base/PrivateFile.h"

#include <cerrno>
#include <dirent.h>
#include <fcntl.h>
#include <memory>
#include <optional>
#include <sys/stat.h>
#include <unistd.h>

namespace korvo::host {
namespace {

constexpr const char* lockName = "host.processes";
constexpr const char* folderName = "processes";

std::optional<ProcessRegistry> registry;

// `FileNotFound` when there is none, `UnsafeStateDirectory` unless it is the effective user's with mode 0700.
Result<FileDescriptor> openStrictly(int parent, const char* name)
{
    FileDescriptor folder = openEntry(parent, name, O_RDONLY | O_DIRECTORY);
    if (!folder && errno == ENOENT)
        return Error::FileNotFound;
    struct stat status;
    // The mask takes in the set-id and sticky bits as well, so 01700 fails just as 0750 does.
    if (!folder || ::fstat(folder.get(), &status) != 0 || status.st_uid != ::geteuid()
        || (status.st_mode & 07777) != 0700)
        return Error::UnsafeStateDirectory;
    return folder;
}

// Another process may have made the folder since it was found missing. `EEXIST` is therefore no
// failure, and the strict opening at the end judges whatever stands there.
Result<FileDescriptor> createProcesses(int stateDirectory)
{
    // A descriptor of its own, so that the lock goes with it.
    const FileDescriptor locked = TRY(openStrictly(stateDirectory, "."));
    TRY(lockFile(locked.get()));
    if (::mkdirat(stateDirectory, folderName, 0700) != 0 && errno != EEXIST)
        return storageError(errno, Error::UnsafeStateDirectory);
    TRY(flushToDisk(stateDirectory));
    return openStrictly(stateDirectory, folderName);
}

Result<std::size_t> countHeldLeases(int processes)
{
    // Opened anew, since a duplicate would share its reading position with `processes` and a
    // second count would start where the first one stopped.
    FileDescriptor copy = openEntry(processes, ".", O_RDONLY | O_DIRECTORY);
    // Once this succeeds the stream owns the descriptor and `closedir` closes it, so `copy` must
    // release it; if it fails, `copy` still closes it.
    const std::unique_ptr<DIR, int (*)(DIR*)> entries(::fdopendir(copy.get()), ::closedir);
    if (!entries)
        return Error::StorageFailed;
    (void)copy.release();

    std::size_t held = 0;
    errno = 0;
    while (const dirent* const entry = ::readdir(entries.get())) {
        const std::string name = entry->d_name;
        if (!name.ends_with(".lease"))
            continue;
        // Without `O_NONBLOCK`, a named pipe with this ending would hold up the count until
        // somebody writes to it.
        const FileDescriptor lease = openEntry(processes, name, O_RDONLY | O_NONBLOCK);
        if (!lease && errno == ENOENT)
            continue; // It ended in between.
        TRY(privateFileSize(lease.get()));
        // `Busy` means that somebody holds the lease. A lock that is got here instead goes again
        // with `lease` at the end of this turn.
        if (const Outcome lock = lockFile(lease.get()); !lock && lock.error() != Error::Busy)
            return lock.error();
        else if (!lock)
            ++held;
        errno = 0;
    }
    if (errno != 0)
        return Error::StorageFailed;
    return held;
}

GuardianCount countGuardians = countHeldLeases;

} // namespace

Outcome korvo_host_processes_begin(int stateDirectory, std::string statePath)
{
    if (registry)
        return Error::InvalidState;
    // Filled here and moved to `registry` last: when a step fails, what was opened closes by
    // itself and `begin` can be tried again.
    ProcessRegistry opened;
    opened.statePath = std::move(statePath);
    // Alone first, so that no offline command is at work; then shared, so that guardians can hold it too.
    opened.lock = TRY(openLocked(stateDirectory, lockName));
    TRY(lockFile(opened.lock.get(), Lock::shared));
    opened.stateDirectory = TRY(openStrictly(stateDirectory, "."));
    auto processes = openStrictly(stateDirectory, folderName);
    if (!processes && processes.error() == Error::FileNotFound)
        processes = createProcesses(stateDirectory);
    opened.processes = TRY(std::move(processes));
    registry = std::move(opened);
    return {};
}

ProcessRegistry* korvo_host_processes_registry()
{
    return registry ? &*registry : nullptr;
}

int korvo_host_processes_descriptor()
{
    return registry ? registry->lock.get() : -1;
}

void korvo_host_processes_end()
{
    if (!registry)
        return;
    // "host.processes" goes last: who gets it then finds the rest let go.
    const FileDescriptor lock = std::move(registry->lock);
    registry.reset();
}

Result<FileDescriptor> korvo_host_processes_lock(int stateDirectory)
{
    // The lock alone isn't enough, because a guardian's lease can outlast the daemon. Holding it
    // during the count keeps a new daemon from beginning.
    FileDescriptor lock = TRY(openLocked(stateDirectory, lockName));
    if (TRY(korvo_host_guardian_lives(stateDirectory)))
        return Error::Busy;
    return lock;
}

Result<bool> korvo_host_guardian_lives(int stateDirectory)
{
    const auto processes = openStrictly(stateDirectory, folderName);
    if (processes)
        return TRY(countGuardians(processes->get())) != 0;
    if (processes.error() != Error::FileNotFound)
        return processes.error();
    // No folder means no guardian, unless somebody is making it at this moment. The maker holds
    // this lock, so failing to get it is passed on instead of `false`.
    const FileDescriptor directory = TRY(openStrictly(stateDirectory, "."));
    TRY(lockFile(directory.get()));
    return false;
}

void korvo_host_count_guardians_with(GuardianCount count)
{
    countGuardians = count;
}

} // namespace korvo::host
