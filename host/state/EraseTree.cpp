/*
 * Erases a directory depth first, addressing each entry by name relative to its open folder.
 * `eraseTree` lists the names and hands each to `eraseEntry`, which recurses into directories and
 * passes the rest to `eraseFile`. An entry that has vanished by the time it is looked up or
 * unlinked counts as erased. Other errors are remembered while the remaining entries are still
 * dealt with.
 */
#include "host/state/EraseTree.h"

#include "base/FileDescriptor.h"

#include <dirent.h>
#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

namespace korvo::host {
namespace {

Outcome unlinkEntry(int folder, const std::string& name, int flags = 0)
{
    return ::unlinkat(folder, name.c_str(), flags) == 0 || errno == ENOENT ? Outcome() : Error::StorageFailed;
}

Outcome writeZeros(int file)
{
    static constexpr std::array<Byte, 32'768> zeros{};
    struct stat status;
    if (::fstat(file, &status) != 0)
        return Error::StorageFailed;
    // The file isn't truncated first, so the zeros cover its old length: 100,000 bytes take three
    // steps of 32,768 and one of 1,696.
    for (auto left = static_cast<std::size_t>(status.st_size); left != 0;) {
        const std::size_t step = std::min(left, zeros.size());
        TRY(writeAll(file, Bytes(zeros).first(step)));
        left -= step;
    }
    // Has to come before the unlink, as the system may drop unwritten data of a file that no
    // longer has a name.
    return flushToDisk(file);
}

// A file with further names is somebody else's too, so only this name goes.
Outcome eraseFile(int folder, const std::string& name, const struct stat& status)
{
    Outcome wiped;
    if (S_ISREG(status.st_mode) && status.st_nlink == 1) {
        if (const FileDescriptor file = openEntry(folder, name, O_WRONLY | O_NONBLOCK))
            wiped = writeZeros(file.get());
    }
    const Outcome removed = unlinkEntry(folder, name);
    // The name goes even if wiping failed, but the failure to wipe is what gets reported.
    return wiped ? removed : wiped;
}

Outcome eraseEntry(int folder, const std::string& name)
{
    struct stat status;
    if (::fstatat(folder, name.c_str(), &status, AT_SYMLINK_NOFOLLOW) != 0)
        return errno == ENOENT ? Outcome() : Error::StorageFailed;
    return S_ISDIR(status.st_mode) ? eraseTree(folder, name) : eraseFile(folder, name, status);
}

Result<std::vector<std::string>> namesIn(int folder)
{
    // The directory stream takes over its descriptor and closes it, so it gets one of its own,
    // released only once `fdopendir` has succeeded.
    FileDescriptor copy = openEntry(folder, ".", O_RDONLY | O_DIRECTORY);
    const std::unique_ptr<DIR, int (*)(DIR*)> entries(::fdopendir(copy.get()), ::closedir);
    if (!entries)
        return Error::StorageFailed;
    (void)copy.release();
    std::vector<std::string> names;
    // `readdir` returns null both at the end and on an error; only `errno` tells them apart.
    errno = 0;
    while (const dirent* const entry = ::readdir(entries.get())) {
        const std::string_view name = entry->d_name;
        if (name != "." && name != "..")
            names.emplace_back(name);
    }
    return errno == 0 ? Result<std::vector<std::string>>(std::move(names)) : Error::StorageFailed;
}

} // namespace

Outcome eraseTree(int parent, const std::string& name)
{
    const FileDescriptor folder = openEntry(parent, name, O_RDONLY | O_DIRECTORY);
    if (!folder)
        return errno == ENOENT ? Error::FileNotFound : Error::StorageFailed;
    Outcome first;
    // The names are collected before anything is removed, so that removals don't disturb the
    // listing.
    for (const std::string& entry : TRY(namesIn(folder.get()))) {
        const Outcome erased = eraseEntry(folder.get(), entry);
        if (first && !erased)
            first = erased;
    }
    const Outcome removed = unlinkEntry(parent, name, AT_REMOVEDIR);
    return first ? removed : first;
}

} // namespace korvo::host
