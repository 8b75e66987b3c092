/*
 * Reads, replaces and locks small files after making sure that they are private. Opened files are
 * judged by their descriptor, names by a status that doesn't follow links. Writing goes through a
 * new file with a random name, which is filled, flushed if asked, and then renamed over the old
 * one; a guard removes it when a step in between fails.
 */
#include "base/PrivateFile.h"

#include "base/Text.h"

#include <cerrno>
#include <fcntl.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <unistd.h>

namespace korvo {
namespace {

bool isClosedToOthers(const struct stat& status)
{
    // The mask covers the rights of group and others: 0600 & 077 is 0 and passes, 0640 & 077 is
    // 040 and doesn't.
    return status.st_uid == ::getuid() && (status.st_mode & 077) == 0;
}

// A new file under a name of its own, removed again unless it gets its final name.
class UnfinishedRecord {
public:
    UnfinishedRecord(int folder, std::string name) : folder_(folder), name_(std::move(name)) {}
    ~UnfinishedRecord()
    {
        if (!finished_)
            ::unlinkat(folder_, name_.c_str(), 0);
    }
    UnfinishedRecord(const UnfinishedRecord&) = delete;
    UnfinishedRecord& operator=(const UnfinishedRecord&) = delete;

    Outcome rename(const std::string& to)
    {
        if (::renameat(folder_, name_.c_str(), folder_, to.c_str()) != 0)
            return storageError(errno, Error::StateRecordWriteFailed);
        // The old name is gone now, so the destructor has nothing left to remove.
        finished_ = true;
        return {};
    }

private:
    // Borrowed, so the folder must stay open for as long as this object lives.
    int folder_;
    std::string name_;
    bool finished_ = false;
};

} // namespace

bool isPrivateFile(const struct stat& status)
{
    return S_ISREG(status.st_mode) && isClosedToOthers(status) && status.st_nlink == 1;
}

bool isPrivateFolder(const struct stat& status)
{
    return S_ISDIR(status.st_mode) && isClosedToOthers(status);
}

Result<std::size_t> privateFileSize(int file)
{
    struct stat status;
    // Asks the open file, not its name, which could lead to another file by now.
    if (::fstat(file, &status) != 0 || !isPrivateFile(status))
        return Error::UnsafeStateFile;
    return static_cast<std::size_t>(status.st_size);
}

Outcome requirePrivateOrAbsent(int folder, const std::string& name)
{
    struct stat status;
    const bool found = ::fstatat(folder, name.c_str(), &status, AT_SYMLINK_NOFOLLOW) == 0;
    // Absence is the one failure that passes. A dangling link is found, as it isn't followed, and
    // refused.
    if (found ? !isPrivateFile(status) : errno != ENOENT)
        return Error::UnsafeStateFile;
    return {};
}

Result<std::optional<SecretBytes>> readPrivateStateFile(int folder, const std::string& name, std::size_t limit)
{
    // Without blocking, as the name may be a pipe's.
    const FileDescriptor file = openEntry(folder, name, O_RDONLY | O_NONBLOCK);
    if (!file && errno == ENOENT)
        return std::nullopt;
    if (!file)
        return Error::UnsafeStateFile;
    const std::size_t size = TRY(privateFileSize(file.get()));
    if (size == 0 || size > limit)
        return Error::InvalidStateRecord;

    SecretBytes content(size);
    // A file that has shrunk since its size was taken gives fewer bytes and is refused, not
    // returned in part.
    if (TRY(readUpTo(file.get(), content.mutableBytes())) != size)
        return Error::InvalidStateRecord;
    return content;
}

Outcome writeRecordFile(int folder, const std::string& name, Bytes content, RandomSource& random, Durable durable,
                        std::string_view unfinished)
{
    const std::string unfinishedName = std::string(unfinished) + hexText(TRY(random.draw<16>()));
    // A rename replaces whatever has the name, so this has to come first.
    TRY(requirePrivateOrAbsent(folder, name));

    const FileDescriptor file = openEntry(folder, unfinishedName, O_WRONLY | O_CREAT | O_EXCL);
    if (!file)
        return storageError(errno, Error::StateRecordWriteFailed);
    // Made only after O_EXCL has shown that the file is new; earlier, a failed open could remove
    // somebody else's.
    UnfinishedRecord record(folder, unfinishedName);
    TRY(writeAll(file.get(), content));
    // The content has to be on disk before the name points to it. The flush of the folder below
    // then makes the rename itself last.
    if (durable == Durable::yes)
        TRY(flushToDisk(file.get()));
    TRY(record.rename(name));
    if (durable == Durable::yes)
        TRY(flushToDisk(folder));
    return {};
}

Outcome lockFile(int file, Lock lock)
{
    // Without LOCK_NB this would wait for the holder. A call that a signal interrupts is made
    // again.
    while (::flock(file, (lock == Lock::exclusive ? LOCK_EX : LOCK_SH) | LOCK_NB) != 0) {
        if (errno == EWOULDBLOCK)
            return Error::Busy;
        if (errno != EINTR)
            return Error::StorageFailed;
    }
    return {};
}

Result<FileDescriptor> openLocked(int folder, const std::string& name, Lock lock)
{
    FileDescriptor file = openEntry(folder, name, O_RDWR | O_CREAT | O_NONBLOCK);
    if (!file)
        return storageError(errno, Error::UnsafeStateFile);
    // Before the lock, so that nothing is locked that isn't private.
    TRY(privateFileSize(file.get()));
    TRY(lockFile(file.get(), lock));
    return file;
}

} // namespace korvo
