#pragma once

#include "base/Random.h"
#include "host/store/StateFolder.h"

namespace korvo::host {

// A copy of `git-lfs` in the state directory that is exactly the program whose digest the owner has pinned, whatever
// later happens to the installed one. Git runs it as the filter of large files. Both files go with the object.
class PinnedGitLfs {
public:
    static constexpr std::array<const char*, 3> usualPlaces = {"/opt/homebrew/bin/git-lfs", "/usr/local/bin/git-lfs",
                                                               "/usr/bin/git-lfs"};

    // `digest` is the SHA-256 as 64 hexadecimal digits; the first of `places` that can be run is taken.
    // `InvalidGitLFSPin` when that is another program, `GitLFSUnavailable` when there is none.
    static Result<PinnedGitLfs> install(const StateFolder& state, std::string_view digest, RandomSource& random,
                                        std::span<const char* const> places = usualPlaces);

    ~PinnedGitLfs();
    PinnedGitLfs(PinnedGitLfs&& other) noexcept
        : program_(std::exchange(other.program_, {})), filter_(std::exchange(other.filter_, {}))
    {
    }
    PinnedGitLfs& operator=(PinnedGitLfs&&) = delete;

    const std::string& program() const { return program_; }
    const std::string& filter() const { return filter_; } // runs `git-lfs filter-process`

private:
    PinnedGitLfs() = default;

    std::string program_; // absolute paths
    std::string filter_;
};

} // namespace korvo::host
