#pragma once

#include "base/Clock.h"
#include "host/live/InputDelivery.h"

#include <atomic>
#include <functional>
#include <memory>

namespace korvo {
class EventLoop;
}

// A message with files reaches an ACP agent as one line that holds them all, up to 6 MiB. Reading and encoding them is
// work for a thread of its own.
namespace korvo::host {

struct PromptOrder {
    std::string command;
    std::string conversation; // the agent's id of it
    std::string text;
    std::vector<AttachedFile> files;
    std::int64_t deadline = 0; // monotonic nanoseconds
};

// The whole line. `ACPPromptLimit` before any file is looked at when it would be too long; `AssetMissing`,
// `AssetContentChanged` or `AssetHashMismatch` for a file that isn't the one that was sent; `ACPMediaTimeout`,
// `ACPMediaCancelled`.
Result<std::string> buildAcpPrompt(const PromptOrder& order, Clock& clock, const std::atomic<bool>& cancelled);

class PromptBuilder {
    struct Job;
    struct Shared;

public:
    static constexpr std::size_t mostJobs = 2;

    PromptBuilder(EventLoop& loop, Clock& clock); // both outlive it
    ~PromptBuilder();
    PromptBuilder(const PromptBuilder&) = delete;
    PromptBuilder& operator=(const PromptBuilder&) = delete;

    // Letting go of it gives the work up, and its result isn't told any more.
    class [[nodiscard]] Build {
    public:
        Build() = default;
        Build(Build&&) noexcept = default;
        Build& operator=(Build&& other) noexcept;
        ~Build() { cancel(); }
        void cancel();

    private:
        friend class PromptBuilder;
        explicit Build(std::shared_ptr<Job> job) : job_(std::move(job)) {}
        std::shared_ptr<Job> job_;
    };

    // One after the other, in the order in which they come. `done` gets the line on the loop's thread. `ACPMediaBusy`
    // while two are being built.
    Result<Build> start(PromptOrder order, std::function<void(Result<std::string>)> done);

private:
    std::shared_ptr<Shared> shared_;
};

} // namespace korvo::host
