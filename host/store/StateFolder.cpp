/*
 * Opens the state directory together with its parent, checks later that both paths still lead to
 * the directories held open, and removes stale temporary files from a folder. The descriptors
 * taken in open are what checkUnchanged compares with, so it works on a state that open has
 * returned.
 */
#include "host/store/StateFolder.h"

#include "base/Text.h"
#include "host/platform/StateEntries.h"

#include <dirent.h>
#include <unistd.h>

namespace korvo::host {
namespace {

// The directory now at this path must be of the kind and the one that was opened.
Outcome checkSame(int opened, const std::string& path, StampKind kind)
{
    const FileDescriptor now = openEntry(AT_FDCWD, path, O_RDONLY | O_DIRECTORY);
    if (!now)
        return Error::StateDirectoryChanged;
    // Stamps of the path as it is now and of the descriptor held since the start; a directory
    // swapped in under the same name is another file.
    const StateStamp after = TRY(korvo_host_state_stamp(now.get(), kind));
    if (!after.isSameFile(TRY(korvo_host_state_stamp(opened, kind))))
        return Error::StateDirectoryChanged;
    return {};
}

} // namespace

Result<StateFolder> StateFolder::open(std::string path)
{
    // The refusal of a final "/" also excludes the root itself, and lets parentPath cut at the
    // last "/".
    if (!path.starts_with('/') || path.ends_with('/'))
        return Error::InvalidStateDirectory;
    StateFolder state(std::move(path));
    // The parent is judged before anything is opened or made inside it. The added "/" turns the
    // root's "" into a path that can be opened.
    state.parent_ = openEntry(AT_FDCWD, state.parentPath() + '/', O_RDONLY | O_DIRECTORY);
    if (!state.parent_ || !korvo_host_state_stamp(state.parent(), StampKind::trustedDirectory))
        return Error::UnsafeStateDirectory;
    state.folder_ = TRY(korvo_host_directory(state.path_));
    return state;
}

Outcome StateFolder::checkUnchanged() const
{
    TRY(checkSame(parent(), parentPath() + '/', StampKind::trustedDirectory));
    return checkSame(folder(), path_, StampKind::privateDirectory);
}

std::string StateFolder::parentPath() const
{
    std::string path = path_.substr(0, path_.rfind('/'));
    // "/a//b" is cut to "/a/" and then to "/a"; "/state" gives "".
    while (path.ends_with('/'))
        path.pop_back();
    return path;
}

Outcome sweepStaleTemporaryFiles(int folder, std::string_view prefix)
{
    // A copy, as reading moves the place in the directory.
    FileDescriptor copy = openEntry(folder, ".", O_RDONLY | O_DIRECTORY);
    const std::unique_ptr<DIR, int (*)(DIR*)> entries(::fdopendir(copy.get()), ::closedir);
    if (!entries)
        return Error::UnsafeStateFile;
    // From here closedir closes the descriptor; closing it twice could hit one that was opened
    // since.
    copy.release();

    // Names are collected first, as removing entries while readdir runs leaves open what it
    // returns.
    std::vector<std::string> stale;
    while (const dirent* entry = ::readdir(entries.get())) {
        const std::string_view name = entry->d_name;
        std::array<Byte, 16> digits;
        // Some file systems don't tell the type, so an unknown one counts as a file.
        const bool isFile = entry->d_type == DT_REG || entry->d_type == DT_UNKNOWN;
        if (isFile && name.starts_with(prefix) && readHex(name.substr(prefix.size()), digits))
            stale.emplace_back(name);
    }
    for (const std::string& name : stale) {
        // A file that is gone already is as good as removed.
        if (::unlinkat(folder, name.c_str(), 0) != 0 && errno != ENOENT)
            return Error::UnsafeStateFile;
    }
    return stale.empty() ? Outcome() : flushToDisk(folder);
}

} // namespace korvo::host
