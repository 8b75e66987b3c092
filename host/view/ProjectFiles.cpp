/*
 * Reads files from project folders without being held up by pipes or other special files, and
 * keeps count of the folders that have work pending. Both readers go through `readRegularFile` and
 * differ in whether they follow a link and in what they make of a file that is too long.
 */
#include "host/view/ProjectFiles.h"

#include "base/FileDescriptor.h"
#include "base/JsonRecord.h"
#include "host/session/WorktreeHookApproval.h"

#include <fcntl.h>
#include <sys/stat.h>

namespace korvo::host {
namespace {

std::optional<std::string> readRegularFile(int folder, const char* path, int flags, std::size_t most)
{
    // Without O_NONBLOCK, opening a pipe waits for someone who writes to it.
    const FileDescriptor file(::openat(folder, path, O_RDONLY | O_NONBLOCK | O_NOCTTY | O_CLOEXEC | flags));
    struct stat status {};
    // Asked of the open descriptor, not of the path, so what is checked is the very file that is
    // read.
    if (file.get() < 0 || ::fstat(file.get(), &status) != 0 || !S_ISREG(status.st_mode))
        return std::nullopt;
    std::string text(most, '\0');
    const auto size = readUpTo(file.get(), {reinterpret_cast<Byte*>(text.data()), text.size()});
    if (!size)
        return std::nullopt;
    text.resize(*size);
    return text;
}

} // namespace

std::optional<std::string> readSmallFile(const std::string& path, std::size_t limit)
{
    auto text = readRegularFile(AT_FDCWD, path.c_str(), O_NOFOLLOW, limit);
    // A full buffer may mean that more follows, so it counts as too large: with a limit of 10, 9
    // bytes are returned and 10 are not.
    return text && text->size() < limit ? text : std::nullopt;
}

std::optional<std::string> readFileHead(int folder, const char* name, std::size_t most)
{
    return readRegularFile(folder, name, 0, most);
}

std::string_view trimmed(std::string_view text, std::string_view blanks)
{
    const std::size_t begin = std::min(text.find_first_not_of(blanks), text.size());
    // For blanks alone, `begin` is the size and the count wraps round to a huge number, which
    // `substr` cuts to nothing.
    return text.substr(begin, text.find_last_not_of(blanks) + 1 - begin);
}

Result<std::string> writeWorktreeHookApproval(const WorktreeHookApproval& approval)
{
    return json::toText(approval);
}

BusyFolders::Work BusyFolders::begin(const std::string& path)
{
    const std::lock_guard lock(mutex_);
    paths_.insert(path);
    return Work(*this, path);
}

BusyFolders::Work::~Work()
{
    // Moved from: the other `Work` now answers for the folder.
    if (!folders_)
        return;
    const std::lock_guard lock(folders_->mutex_);
    // Erases a single entry by its iterator. Erasing by value would remove all equal ones and free
    // a folder that other work still holds.
    folders_->paths_.erase(folders_->paths_.find(path_));
}

bool BusyFolders::isBusy(const std::string& path) const
{
    const std::lock_guard lock(mutex_);
    return paths_.contains(path);
}

} // namespace korvo::host
