#pragma once

#include "base/Bytes.h"

#include <string>
#include <sys/types.h>

namespace korvo {

// Owns an open descriptor and closes it. It can be empty.
class FileDescriptor {
public:
    FileDescriptor() noexcept = default;
    explicit FileDescriptor(int descriptor) noexcept : descriptor_(descriptor) {} // -1: empty
    ~FileDescriptor() { reset(); }
    FileDescriptor(FileDescriptor&& other) noexcept : descriptor_(other.release()) {}
    FileDescriptor& operator=(FileDescriptor&& other) noexcept;

    int get() const noexcept { return descriptor_; } // -1 when empty
    explicit operator bool() const noexcept { return descriptor_ >= 0; }
    int release() noexcept { return std::exchange(descriptor_, -1); }
    void reset() noexcept; // leaves errno as it is

private:
    int descriptor_ = -1;
};

// Opens an entry of an open folder, never through a link in its last part, and never for the programs that we start.
// Empty on failure, with the reason in errno.
FileDescriptor openEntry(int folder, const std::string& name, int flags, mode_t mode = 0600);

// What the errno of an attempt to create, write or flush means: `StorageFull`, or else `otherwise`.
Error storageError(int number, Error otherwise);

Outcome writeAll(int file, Bytes bytes); // `StorageFull` or `StateRecordWriteFailed`

// As many bytes as `into` takes, fewer only at the end. `StorageFailed`.
Result<std::size_t> readUpTo(int file, MutableBytes into);

// Returns when the file or folder is on the disk itself. `StorageFull` or `AssetFlushFailed`.
Outcome flushToDisk(int file);

// Names the file system for as long as it exists, unlike a device number, which can be another after a restart. XFS
// alone tells only its device number here.
Result<std::uint64_t> fileSystemIdentity(int file); // `StorageFailed`

} // namespace korvo
