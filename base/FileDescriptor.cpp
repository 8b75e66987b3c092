/*
 * Wraps the system calls on descriptors so that interrupted calls are repeated and short reads and
 * writes are completed. FileDescriptor holds at most one descriptor and gives it up by moving. The
 * free functions borrow a plain descriptor, leave it open and turn errno into the program's
 * errors.
 */
#include "base/FileDescriptor.h"

#include <cerrno>
#include <fcntl.h>
#include <sys/statfs.h>
#include <unistd.h>

namespace korvo {
namespace {

// Repeats a system call that a signal interrupted.
template <class Call>
auto uninterrupted(Call call)
{
    auto result = call();
    while (result < 0 && errno == EINTR)
        result = call();
    return result;
}

} // namespace

FileDescriptor& FileDescriptor::operator=(FileDescriptor&& other) noexcept
{
    // Without this check, moving an object onto itself would close its descriptor and leave it
    // empty.
    if (this != &other) {
        reset();
        descriptor_ = other.release();
    }
    return *this;
}

void FileDescriptor::reset() noexcept
{
    if (descriptor_ < 0)
        return;
    // `close` may change errno, which a caller may still want to read after a failed call. It is
    // not repeated after a signal, as Linux has by then freed the number for others.
    const int reason = errno;
    ::close(release());
    errno = reason;
}

FileDescriptor openEntry(int folder, const std::string& name, int flags, mode_t mode)
{
    return FileDescriptor(
        uninterrupted([&] { return ::openat(folder, name.c_str(), flags | O_CLOEXEC | O_NOFOLLOW, mode); }));
}

Error storageError(int number, Error otherwise)
{
    return number == ENOSPC || number == EDQUOT ? Error::StorageFull : otherwise;
}

Outcome writeAll(int file, Bytes bytes)
{
    // A write may take only a part: of 10 bytes with 4 written, the next round offers the last 6.
    while (!bytes.empty()) {
        const ssize_t written = uninterrupted([&] { return ::write(file, bytes.data(), bytes.size()); });
        if (written < 0)
            return storageError(errno, Error::StateRecordWriteFailed);
        bytes = bytes.subspan(static_cast<std::size_t>(written));
    }
    return {};
}

Result<std::size_t> readUpTo(int file, MutableBytes into)
{
    std::size_t size = 0;
    while (size < into.size()) {
        const ssize_t read = uninterrupted([&] { return ::read(file, into.data() + size, into.size() - size); });
        if (read < 0)
            return Error::StorageFailed;
        if (read == 0)
            break;
        size += static_cast<std::size_t>(read);
    }
    return size;
}

Outcome flushToDisk(int file)
{
    if (uninterrupted([&] { return ::fsync(file); }) != 0)
        return storageError(errno, Error::AssetFlushFailed);
    return {};
}

Result<std::uint64_t> fileSystemIdentity(int file)
{
    struct statfs system;
    if (uninterrupted([&] { return ::fstatfs(file, &system); }) != 0)
        return Error::StorageFailed;
    // The system's type for this number has no portable members, so its bytes are copied whole,
    // and the sizes must match.
    static_assert(sizeof system.f_fsid == sizeof(std::uint64_t));
    std::uint64_t identity;
    std::memcpy(&identity, &system.f_fsid, sizeof identity);
    return identity;
}

} // namespace korvo
