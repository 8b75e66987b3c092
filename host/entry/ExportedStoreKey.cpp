/*
 * Reads and writes a key file of exactly the key's size, and takes a half-written one away again.
 */
#include "host/entry/ExportedStoreKey.h"

#include "base/PrivateFile.h"

#include <fcntl.h>
#include <unistd.h>

namespace korvo::host {
namespace {

// The folder is flushed as well, since a new file's name is kept there and could be lost without
// it.
Outcome fill(int file, int folder, const StoreKey& key)
{
    TRY(writeAll(file, key));
    TRY(flushToDisk(file));
    return flushToDisk(folder);
}

} // namespace

Result<StoreKey> readExportedStoreKey(const std::string& path)
{
    // O_NONBLOCK keeps a FIFO at this path from holding up the open.
    const FileDescriptor file = openEntry(AT_FDCWD, path, O_RDONLY | O_NONBLOCK);
    if (!file)
        return Error::StoreKeyFileMissing;
    StoreKey key;
    if (TRY(privateFileSize(file.get())) != key.bytes().size())
        return Error::StoreKeyMismatch;
    // The file may have shrunk since its size was taken.
    if (TRY(readUpTo(file.get(), key.mutableBytes())) != key.bytes().size())
        return Error::StoreKeyMismatch;
    return key;
}

Outcome writeExportedStoreKey(const std::string& path, const StoreKey& key)
{
    const std::size_t name = path.rfind('/') + 1;
    const FileDescriptor folder = openEntry(AT_FDCWD, path.substr(0, name), O_RDONLY | O_DIRECTORY);
    if (!folder)
        return Error::StateRecordWriteFailed;
    // O_EXCL makes check and creation one step, so an existing key is never overwritten.
    const FileDescriptor file = openEntry(folder.get(), path.substr(name), O_WRONLY | O_CREAT | O_EXCL);
    if (!file)
        return errno == EEXIST ? Error::StoreKeyFileExists : storageError(errno, Error::StateRecordWriteFailed);

    const Outcome filled = fill(file.get(), folder.get(), key);
    if (!filled) // or the next try would find it in its way
        ::unlinkat(folder.get(), path.c_str() + name, 0);
    return filled;
}

} // namespace korvo::host
