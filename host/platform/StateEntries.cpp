/*
 * Opens, locks, stamps and checks the entries of private directories, and turns the answers of the
 * system into `Error` values. Where a descriptor is at hand, the checks use `fstat` on it, so they
 * concern the very file that was opened and not whatever its name leads to by then. Lookups by
 * name are mostly relative to a directory descriptor. No state is kept between calls: a lock or an
 * opened file lasts through the descriptor that the caller holds.
 */
#include "host/platform/StateEntries.h"

#include "base/PrivateFile.h"

#include <cerrno>
#include <sys/stat.h>
#include <unistd.h>

namespace korvo::host {
namespace {

// 2 seconds and 5 nanoseconds give 2'000'000'005.
std::int64_t nanoseconds(const timespec& time)
{
    return time.tv_sec * 1'000'000'000 + time.tv_nsec;
}

bool isOfKind(const struct stat& status, StampKind kind)
{
    // The mask 022 is the right to write for group and others: a directory of this user's passes
    // with 0755 but not with 0775. One of root's passes by its sticky bit alone, whatever its
    // other permissions.
    switch (kind) {
    case StampKind::privateDirectory: return isPrivateFolder(status);
    case StampKind::privateFile: return isPrivateFile(status);
    case StampKind::trustedDirectory:
        return S_ISDIR(status.st_mode)
            && ((status.st_uid == ::getuid() && (status.st_mode & 022) == 0)
                || (status.st_uid == 0 && (status.st_mode & S_ISVTX) != 0));
    }
    // Reached only with a number that is no `StampKind`, which then matches nothing.
    return false;
}

Result<FileDescriptor> openPrivateDirectory(const std::string& path)
{
    FileDescriptor directory = openEntry(AT_FDCWD, path, O_RDONLY | O_DIRECTORY);
    struct stat status;
    // The order matters: `status` holds something only once the descriptor is valid and `fstat`
    // has succeeded.
    if (!directory || ::fstat(directory.get(), &status) != 0 || !isPrivateFolder(status))
        return Error::UnsafeStateDirectory;
    return directory;
}

} // namespace

Result<FileDescriptor> korvo_host_directory(const std::string& path)
{
    if (!path.starts_with('/'))
        return Error::InvalidPath;
    // An entry that exists already is no failure here. Whether it is a directory, and a private
    // one, is decided by the opening below, which treats new and old alike.
    if (::mkdir(path.c_str(), 0700) != 0 && errno != EEXIST)
        return storageError(errno, Error::UnsafeStateDirectory);
    return openPrivateDirectory(path);
}

Result<FileDescriptor> korvo_host_lock(int stateDirectory)
{
    return openLocked(stateDirectory, "host.lock");
}

Outcome korvo_host_state_lock(int file)
{
    return lockFile(file);
}

Result<StateStamp> korvo_host_state_stamp(int file, StampKind kind)
{
    struct stat status;
    if (::fstat(file, &status) != 0 || !isOfKind(status, kind))
        return Error::UnsafeStateFile;
    // The change time moves with every change to the inode, so a mere `chmod` makes stamps differ
    // although size and modification time stay equal.
    return StateStamp{TRY(fileSystemIdentity(file)), status.st_ino, static_cast<std::uint64_t>(status.st_size),
                      nanoseconds(status.st_mtim), nanoseconds(status.st_ctim)};
}

Result<bool> korvo_host_state_entry(int directory, const std::string& name)
{
    struct stat status;
    // The entry itself counts, not what it leads to, so a dangling link exists.
    if (::fstatat(directory, name.c_str(), &status, AT_SYMLINK_NOFOLLOW) == 0)
        return true;
    if (errno != ENOENT)
        return Error::StorageFailed;
    return false;
}

Outcome korvo_host_file_safe(int directory, const std::string& name)
{
    return requirePrivateOrAbsent(directory, name);
}

bool korvo_host_fd_matches_entry(int directory, const std::string& name, int file)
{
    struct stat entry;
    struct stat opened;
    // Inode numbers are unique only within one file system, hence the device too. A failed lookup
    // on either side counts as no match.
    return ::fstatat(directory, name.c_str(), &entry, AT_SYMLINK_NOFOLLOW) == 0 && ::fstat(file, &opened) == 0
        && entry.st_dev == opened.st_dev && entry.st_ino == opened.st_ino;
}

Outcome korvo_host_state_remove_socket(int directory, const std::string& name)
{
    struct stat status;
    if (::fstatat(directory, name.c_str(), &status, AT_SYMLINK_NOFOLLOW) != 0) {
        if (errno == ENOENT)
            return {};
        return Error::UnsafeStateFile;
    }
    // Mode 0600 passes and 0666 doesn't, as 077 covers all rights of group and others.
    const bool ours = S_ISSOCK(status.st_mode) && status.st_uid == ::getuid() && (status.st_mode & 077) == 0
        && status.st_nlink == 1;
    if (!ours || ::unlinkat(directory, name.c_str(), 0) != 0)
        return Error::UnsafeStateFile;
    return {};
}

Result<FileMetadata> korvo_host_file_metadata_at(int directory, const std::string& name, int flags)
{
    struct stat status;
    if (::fstatat(directory, name.c_str(), &status, flags) != 0)
        return errno == ENOENT ? Error::FileNotFound : Error::StorageFailed;
    return FileMetadata{status.st_mode, status.st_uid, status.st_nlink};
}

Result<ProgramIdentity> korvo_host_program_identity(const std::string& path)
{
    struct stat status;
    if (::stat(path.c_str(), &status) != 0)
        return Error::FileNotFound;
    return ProgramIdentity{status.st_dev, status.st_ino};
}

Result<std::uint64_t> korvo_host_file_device(int file)
{
    struct stat status;
    if (::fstat(file, &status) != 0 || !S_ISREG(status.st_mode))
        return Error::UnsafeStateFile;
    return fileSystemIdentity(file);
}

Result<std::uint64_t> korvo_host_file_size(const std::string& path)
{
    struct stat status;
    if (::stat(path.c_str(), &status) != 0 || !S_ISREG(status.st_mode))
        return Error::UnsafeStateFile;
    return static_cast<std::uint64_t>(status.st_size);
}

Outcome korvo_host_readonly_wal(int stateDirectory)
{
    TRY(korvo_host_state_stamp(stateDirectory, StampKind::privateDirectory));
    if (!TRY(korvo_host_state_entry(stateDirectory, "host.sqlite")))
        return Error::FileNotFound;
    // All three names are checked before anything is created, so a refusal leaves the directory as
    // it was. The log and the shared memory may be absent.
    for (const auto* const name : {"host.sqlite", "host.sqlite-wal", "host.sqlite-shm"})
        TRY(korvo_host_file_safe(stateDirectory, name));
    // `O_EXCL` keeps an existing log untouched, with any commits in it; `EEXIST` is therefore a
    // success.
    const FileDescriptor log = openEntry(stateDirectory, "host.sqlite-wal", O_WRONLY | O_CREAT | O_EXCL);
    if (!log && errno != EEXIST)
        return storageError(errno, Error::UnsafeStateFile);
    return {};
}

Result<FileDescriptor> korvo_host_credentials_file(int directory, const std::string& name, CredentialsUse use)
{
    const bool write = use == CredentialsUse::write;
    // Without `O_NONBLOCK`, opening a FIFO under this name could wait forever for its other end.
    // `O_TRUNC` is left out on purpose: it would empty the file before the checks below.
    FileDescriptor file = openEntry(directory, name, O_NONBLOCK | (write ? O_WRONLY | O_CREAT : O_RDONLY));
    if (!file)
        return errno == ENOENT ? Error::FileNotFound : Error::UnsafeStateFile;
    struct stat status;
    if (::fstat(file.get(), &status) != 0 || !isPrivateFile(status) || (status.st_mode & 07777) != 0600)
        return Error::UnsafeStateFile;
    // Emptied only now, so a file that was refused keeps its content.
    if (write && ::ftruncate(file.get(), 0) != 0)
        return Error::UnsafeStateFile;
    return file;
}

Result<FileDescriptor> korvo_host_account_lock(const std::string& accountDirectory)
{
    const FileDescriptor directory = TRY(openPrivateDirectory(accountDirectory));
    FileDescriptor lock = TRY(openLocked(directory.get(), "korvo.credentials.lock"));
    // If a standard stream was closed, the lock may have got its number. A lock at 1, say, moves
    // to the lowest free number from 3 up; the duplicate shares the open file, and so the lock.
    if (lock.get() <= STDERR_FILENO) {
        lock = FileDescriptor(::fcntl(lock.get(), F_DUPFD_CLOEXEC, STDERR_FILENO + 1));
        if (!lock)
            return Error::SystemResources;
    }
    return lock;
}

Result<bool> korvo_host_account_available(const std::string& accountDirectory)
{
    // Tries by taking the lock, which is dropped again on return. The answer holds for that moment
    // only: whoever needs the account must still take the lock and expect `Busy`.
    const auto lock = korvo_host_account_lock(accountDirectory);
    if (!lock && lock.error() != Error::Busy)
        return lock.error();
    return lock.has_value();
}

bool korvo_broker_owned_dir(int directory)
{
    struct stat status;
    // Goes by the effective user, where the other checks written out here use the real one, and
    // doesn't look at permissions.
    return ::fstat(directory, &status) == 0 && S_ISDIR(status.st_mode) && status.st_uid == ::geteuid();
}

} // namespace korvo::host
