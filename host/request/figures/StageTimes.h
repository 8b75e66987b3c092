#pragma once

#include "base/LatencyReport.h"
#include "core/protocol/Method.h"
#include "host/request/Call.h"

namespace korvo::host {

// The steps of a request's way through the host that are timed one by one.
enum class Stage : std::uint8_t {
    dispatchBody,
    reserve, // from here to `syncEncode` in the store's own table as well
    write,
    settle,
    journalCommit,
    syncEncode,
    seal,
    handshake,
    relayQueue,
    sqlitePrepare, // these three by the store itself, in StoreStatistics
    sqliteStep,
    sqliteFinalize,
    terminalExtract,
    statusJson,
};

constexpr auto names(Enumeration<Stage>)
{
    using enum Stage;
    return enumeration<Stage>({{"dispatch_body", dispatchBody},
                               {"reserve", reserve},
                               {"write", write},
                               {"settle", settle},
                               {"journal_commit", journalCommit},
                               {"sync_encode", syncEncode},
                               {"seal", seal},
                               {"handshake", handshake},
                               {"relay_queue", relayQueue},
                               {"sqlite_prepare", sqlitePrepare},
                               {"sqlite_step", sqliteStep},
                               {"sqlite_finalize", sqliteFinalize},
                               {"terminal_extract", terminalExtract},
                               {"status_json", statusJson}});
}

enum class StageOutcome : std::uint8_t { unattributed, success, failure, deferred };

constexpr auto names(Enumeration<StageOutcome>)
{
    using enum StageOutcome;
    return enumeration<StageOutcome>(
        {{"unattributed", unattributed}, {"success", success}, {"failure", failure}, {"deferred", deferred}});
}

inline constexpr std::size_t stageCount = 14;
inline constexpr std::size_t stageOutcomeCount = 4;

// The request that the host is at.
struct RequestContext {
    std::optional<Correlation> correlation;
    std::optional<Method> operation;
};

// How long the steps take and how they end, with the latest 128 one by one. For the event loop's thread.
class StageTimes {
public:
    struct Timed {
        std::uint64_t sequence = 0;
        Stage stage = Stage::dispatchBody;
        StageOutcome outcome = StageOutcome::unattributed;
        RequestContext context;
        std::int64_t start = 0;
        std::int64_t end = 0;
    };

    // All that is added from now on belongs to this request.
    void setContext(const RequestContext& context) { context_ = context; }
    const RequestContext& context() const { return context_; }

    // Readings of the monotonic clock; 0 for a start that wasn't taken.
    void add(Stage stage, StageOutcome outcome, std::int64_t start, std::int64_t end);

    const TimedAttempts& times(Stage stage, StageOutcome outcome) const
    {
        return times_[static_cast<std::size_t>(stage)][static_cast<std::size_t>(outcome)];
    }
    LatencyHistogram latency(Stage stage) const; // of all outcomes

    // In the places that they were written to: the next one replaces `sequence() % 128`.
    static constexpr std::size_t kept = 128;
    const std::array<std::optional<Timed>, kept>& latest() const { return latest_; }
    std::uint64_t sequence() const { return sequence_; }
    std::uint64_t overwritten() const { return sequence_ - std::min<std::uint64_t>(sequence_, kept); }
    std::uint64_t unavailable() const { return unavailable_; }

private:
    RequestContext context_;
    std::array<std::array<TimedAttempts, stageOutcomeCount>, stageCount> times_{};
    std::array<std::optional<Timed>, kept> latest_{};
    std::uint64_t sequence_ = 0;
    std::uint64_t unavailable_ = 0;
};

} // namespace korvo::host
