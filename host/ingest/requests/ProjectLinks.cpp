/*
 * Reads links on a detached thread and waits for an answer no longer than the patience that is
 * left. resolve() goes through ask(), which allows one open question at a time, and folders()
 * searches with this same resolver. Until waitFor() grants some patience, ask() gives no answer at
 * all.
 */
#include "host/ingest/requests/ProjectLinks.h"

#include "host/ingest/AgentRuntime.h"
#include "host/ingest/requests/RealPaths.h"
#include "host/platform/QuietThread.h"

#include <system_error>

namespace korvo::host {

ProjectLinks::ProjectLinks(std::shared_ptr<core::PathResolver> links) : links_(std::move(links)) {}

std::optional<std::string_view> ProjectLinks::resolve(std::string_view path, std::span<char, 4096> buffer)
{
    const Answer answer = ask(path);
    if (!answer)
        return std::nullopt;
    return std::string_view(buffer.data(), std::ranges::copy(*answer, buffer.begin()).out - buffer.begin());
}

ProjectLinks::Answer ProjectLinks::ask(std::string_view path)
{
    using std::chrono::nanoseconds, std::chrono::steady_clock;
    constexpr auto ready = std::future_status::ready;
    // A late answer that has come meanwhile doesn't block, but it is dropped below, as it belongs
    // to an earlier question.
    const bool isOverdue = answer_.valid() && answer_.wait_for(nanoseconds()) != ready;
    if (isOverdue || patience_ <= nanoseconds())
        return std::nullopt;

    const auto question = std::make_shared<std::packaged_task<Answer()>>([links = links_, path = std::string(path)] {
        std::array<char, 4096> buffer;
        // Copied into a string, as the buffer ends with this call.
        return Answer(links->resolve(path, buffer));
    });
    answer_ = question->get_future();
    const auto start = steady_clock::now();
    try {
        startQuietThread([question] { (*question)(); }).detach();
    } catch (const std::system_error&) {
        // The question dies unasked, which makes its future ready, so it doesn't count as overdue
        // next time.
        return std::nullopt; // the system has no thread to give
    }
    const bool isTold = answer_.wait_for(patience_) == ready;
    patience_ -= steady_clock::now() - start;
    return isTold ? answer_.get() : std::nullopt;
}

const ProjectFolders& ProjectLinks::folders(std::string_view project)
{
    // A search that failed leaves this empty, so the next call tries again.
    if (folders_.realProject.empty())
        folders_ = ProjectFolders::find(project, *this);
    return folders_;
}

std::shared_ptr<ProjectLinks> newProjectLinks()
{
    return std::make_shared<ProjectLinks>(std::make_shared<RealPaths>());
}

} // namespace korvo::host
