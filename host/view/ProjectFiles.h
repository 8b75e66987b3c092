#pragma once

#include "base/Result.h"

#include <mutex>
#include <set>
#include <string>

// What the host reads of a project's folder. Anything may stand there, such as a pipe that nobody writes to, or a link
// out of the project: only regular files are read, and only by workers, as even these may hang.
namespace korvo::host {

struct WorktreeHookApproval;

// All of a file with fewer bytes than `limit`. None when it is larger, missing, unreadable or a link.
std::optional<std::string> readSmallFile(const std::string& path, std::size_t limit);

// The beginning of a file in an open folder, also through a link. None when it can't be read.
std::optional<std::string> readFileHead(int folder, const char* name, std::size_t most);

// Without the blanks around it: people write these files.
std::string_view trimmed(std::string_view text, std::string_view blanks = " \t\r");

// As it is stored.
Result<std::string> writeWorktreeHookApproval(const WorktreeHookApproval& approval);

// Folders that work was given out for, waiting or under way. Any thread may ask and tell.
class BusyFolders {
public:
    // Busy for as long as one of these lives.
    class [[nodiscard]] Work {
    public:
        Work(Work&& other) noexcept
            : folders_(std::exchange(other.folders_, nullptr)), path_(std::move(other.path_))
        {
        }
        Work& operator=(Work&&) = delete;
        ~Work();

    private:
        friend class BusyFolders;
        Work(BusyFolders& folders, std::string path) : folders_(&folders), path_(std::move(path)) {}

        BusyFolders* folders_;
        std::string path_;
    };

    Work begin(const std::string& path);
    bool isBusy(const std::string& path) const; // compared byte for byte

private:
    mutable std::mutex mutex_;
    std::multiset<std::string> paths_;
};

} // namespace korvo::host
