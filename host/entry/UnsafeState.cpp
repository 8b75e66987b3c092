/*
 * Finds out, after the fact, which file or which property makes a state directory unsafe.
 * `findUnsafeFile` walks through the state directory and then through the folder around it, and
 * `examineDirectory` judges the directory and its parent by owner and mode. Both only look and
 * change nothing; what can't be read is passed over, since they serve an explanation.
 */
#include "host/entry/UnsafeState.h"

#include <sys/stat.h>
#include <unistd.h>

namespace korvo::host {
namespace {

constexpr std::string_view stateFiles[] = {
    "host.sqlite", "host.sqlite-wal", "host.sqlite-shm", "host.store",
    "host.lock",   "host.authority",  "host.processes",  "host.lifecycle",
};

bool isStateFile(const std::string& name)
{
    return std::ranges::find(stateFiles, name) != std::end(stateFiles);
}

bool isKeyFile(const std::string& name)
{
    return name.starts_with(".korvo-store-key-");
}

// All bits of group and others: a mode of 0640 leaves 040 and counts, 0600 leaves nothing.
constexpr mode_t forOthers = 077;
constexpr mode_t writableByOthers = 022;

bool isUnsafeFile(const std::string& path)
{
    struct stat status;
    // `lstat` doesn't follow a link, so a link is judged as itself and fails below for not being a
    // regular file.
    if (::lstat(path.c_str(), &status) != 0 || S_ISDIR(status.st_mode) || S_ISSOCK(status.st_mode))
        return false;
    return !S_ISREG(status.st_mode) || status.st_uid != ::geteuid() || (status.st_mode & forOthers) != 0;
}

// Gives the first match in the order of the directory, which isn't sorted; with several unsafe
// files it may be any of them.
std::string firstUnsafeFile(const std::string& folder, bool (*concerns)(const std::string& name))
{
    std::error_code unreadable; // then there is nothing to tell
    // The iterator would follow a link and tell of files in some other folder.
    if (std::filesystem::is_symlink(folder, unreadable))
        return {};
    std::filesystem::directory_iterator entries(folder, unreadable);
    // The form with an error code doesn't throw; an error ends the walk as if there were no more
    // entries.
    for (; !unreadable && entries != end(entries); entries.increment(unreadable)) {
        const std::string& path = entries->path().native();
        if (concerns(entries->path().filename()) && isUnsafeFile(path))
            return path;
    }
    return {};
}

} // namespace

std::string findUnsafeFile(const std::string& stateDirectory)
{
    const std::string file = firstUnsafeFile(stateDirectory, isStateFile);
    // The keys are looked at only when the state directory itself has nothing to tell.
    return file.empty() ? firstUnsafeFile(folderOf(stateDirectory), isKeyFile) : file;
}

UnsafeDirectory examineDirectory(const std::string& stateDirectory)
{
    struct stat status;
    // When this fails, for instance because the directory doesn't exist, its parent is still
    // examined.
    if (::lstat(stateDirectory.c_str(), &status) == 0) {
        if (S_ISLNK(status.st_mode))
            return UnsafeDirectory::link;
        if (!S_ISDIR(status.st_mode))
            return UnsafeDirectory::notAFolder;
        if (status.st_uid != ::geteuid())
            return UnsafeDirectory::notYours;
        if ((status.st_mode & forOthers) != 0)
            return UnsafeDirectory::openToOthers;
    }
    // Who may write to the parent could swap the whole directory, however private it is. The
    // sticky bit prevents that, so a parent with mode 01777, like the usual /tmp, passes.
    if (::stat(folderOf(stateDirectory).c_str(), &status) == 0 && (status.st_mode & writableByOthers) != 0 &&
        (status.st_mode & S_ISVTX) == 0)
        return UnsafeDirectory::parentOpenToOthers;
    return UnsafeDirectory::no;
}

std::string folderOf(const std::string& path)
{
    // "/a/b" gives "/a"; a bare "state" has no parent path and is returned itself.
    const std::string folder = std::filesystem::path(path).parent_path();
    return folder.empty() ? path : folder;
}

} // namespace korvo::host
