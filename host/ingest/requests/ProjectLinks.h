#pragma once

#include "host/ingest/requests/ApprovalReview.h"

#include <chrono>
#include <future>

namespace korvo::host {

// Where a session's project, and what its agent wants to touch, really lies: for the event loop, which must not hang
// with a disk. Links are read on another thread. Who gets no answer in time hears that it can't be told, and until that
// answer has come after all, nothing else is asked: a review then takes the path for one outside the project.
class ProjectLinks final : public core::PathResolver {
public:
    explicit ProjectLinks(std::shared_ptr<core::PathResolver> links);

    // From now on all answers together may take this long.
    void waitFor(std::chrono::nanoseconds patience) { patience_ = patience; }

    std::optional<std::string_view> resolve(std::string_view path, std::span<char, 4096> buffer) override;

    // Of the one project that the session has. Found once.
    const ProjectFolders& folders(std::string_view project);

private:
    using Answer = std::optional<std::string>;

    Answer ask(std::string_view path);

    std::shared_ptr<core::PathResolver> links_; // also of a thread that still hangs when the session has ended
    std::chrono::nanoseconds patience_{};
    std::future<Answer> answer_; // that nobody has taken yet
    ProjectFolders folders_;
};

} // namespace korvo::host
