/*
 * Holds an exclusive lock on one file per host identifier for as long as an IdentityLock lives.
 * The destructor removes that file, so a name can lead to another file between opening and
 * locking; acquire therefore compares the two after locking and starts again when they differ. The
 * holder writes its state directory into the file only once it has the lock, and a caller that is
 * refused reads it from there.
 */
#include "host/state/IdentityLock.h"

#include "base/PrivateFile.h"
#include "host/platform/StateEntries.h"

#include <pwd.h>
#include <sys/stat.h>
#include <unistd.h>

namespace korvo::host {
namespace {

constexpr int attempts = 4; // each after the file was replaced between opening and locking it

std::string lockName(const HostId& host)
{
    return host.text() + ".lock";
}

// Makes the folder and the two above it where they are missing, but no home.
Result<FileDescriptor> openFolder(const std::string& path)
{
    const std::size_t state = path.rfind('/');
    // For "/home/u/.local/state/korvo-host", state ends the path at "/home/u/.local/state" and
    // local at "/home/u/.local".
    const std::size_t local = state == std::string::npos || state == 0 ? std::string::npos : path.rfind('/', state - 1);
    // Outermost first, because mkdir makes one level at a time. Its result is ignored, since a
    // folder may exist already: the open and the stamp below decide.
    for (const std::size_t end : {local, state, path.size()}) {
        if (end != std::string::npos && end != 0)
            ::mkdir(path.substr(0, end).c_str(), 0700);
    }
    FileDescriptor folder = openEntry(AT_FDCWD, path, O_RDONLY | O_DIRECTORY);
    if (!folder || !korvo_host_state_stamp(folder.get(), StampKind::privateDirectory))
        return Error::HostIdentityLockUnavailable;
    return folder;
}

std::string readHolder(int file)
{
    std::string holder(4096, '\0');
    const auto length = readUpTo(file, {reinterpret_cast<Byte*>(holder.data()), holder.size()});
    holder.resize(length.value_or(0));
    // A failed read gives an empty string, as does text that isn't UTF-8, so the caller never gets
    // broken bytes to show.
    return isUtf8(holder) ? holder : std::string();
}

Outcome writeHolder(int file, std::string_view stateDirectory)
{
    // Emptied first, or a shorter path would leave the tail of an earlier holder's.
    if (::ftruncate(file, 0) != 0 || !writeAll(file, asBytes(stateDirectory)))
        return Error::HostIdentityLockUnavailable;
    return {};
}

} // namespace

Result<IdentityLock> IdentityLock::acquire(const std::string& folder, const HostId& host,
                                           std::string_view stateDirectory, std::string& runningFrom)
{
    FileDescriptor opened = TRY(openFolder(folder));
    for (int attempt = 0; attempt < attempts; ++attempt) {
        FileDescriptor file = openEntry(opened.get(), lockName(host), O_RDWR | O_CREAT | O_NONBLOCK);
        if (!file || !korvo_host_state_stamp(file.get(), StampKind::privateFile)) {
            if (file && !korvo_host_fd_matches_entry(opened.get(), lockName(host), file.get()))
                continue; // its last holder removed it just now
            return Error::HostIdentityLockUnavailable;
        }
        if (!korvo_host_state_lock(file.get())) {
            runningFrom = readHolder(file.get());
            return Error::HostIdentityRunning;
        }
        // A lock on a file that the name no longer leads to keeps nobody out, as the next process
        // would lock the new one.
        if (!korvo_host_fd_matches_entry(opened.get(), lockName(host), file.get()))
            continue;
        // Built before the write, so that its destructor removes the file if the write fails.
        IdentityLock lock(std::move(opened), std::move(file), host);
        TRY(writeHolder(lock.file_.get(), stateDirectory));
        return lock;
    }
    return Error::HostIdentityLockUnavailable;
}

IdentityLock::~IdentityLock()
{
    // A file that another process has since put under this name stays. The removal comes before
    // the members are destroyed, so while the file is still open here.
    if (file_ && korvo_host_fd_matches_entry(folder_.get(), lockName(host_), file_.get()))
        ::unlinkat(folder_.get(), lockName(host_).c_str(), 0);
}

std::string identityLockFolder()
{
    const struct passwd* const user = ::getpwuid(::getuid());
    if (!user || !user->pw_dir || *user->pw_dir != '/')
        return {};
    return std::string(user->pw_dir) + "/.local/state/korvo-host";
}

} // namespace korvo::host
