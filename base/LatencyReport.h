#pragma once

#include "base/JsonArrays.h"
#include "base/LatencyHistogram.h"

// How reports tell of durations.
namespace korvo {

constexpr auto members(Record<LatencyHistogram>)
{
    return record(required("counts", &LatencyHistogram::counts), required("count", &LatencyHistogram::count),
                  required("sum_ns", &LatencyHistogram::sumNanoseconds),
                  required("max_ns", &LatencyHistogram::maximumNanoseconds));
}

// Attempts at something, some of which couldn't be timed.
struct TimedAttempts {
    std::uint64_t attempts = 0;
    std::uint64_t unavailable = 0;
    LatencyHistogram elapsed;

    TimedAttempts() = default;
    explicit TimedAttempts(const LatencyHistogram& allTimed) : attempts(allTimed.count), elapsed(allTimed) {}

    // Two readings of the monotonic clock, 0 for one that wasn't taken. False when they give no duration.
    bool add(std::int64_t start, std::int64_t end);
};

constexpr auto members(Record<TimedAttempts>)
{
    return record(required("attempts", &TimedAttempts::attempts),
                  required("duration_unavailable", &TimedAttempts::unavailable),
                  required("elapsed", &TimedAttempts::elapsed));
}

// What a person wants to know of a histogram, in microseconds.
struct LatencySummary {
    std::string_view operation;
    std::string_view measure; // from where to where
    std::optional<std::uint64_t> budget; // that 95 of 100 should keep
    std::uint64_t count = 0;
    std::uint64_t median = 0;
    std::uint64_t percentile95 = 0;
    std::uint64_t maximum = 0;
    std::optional<bool> withinBudget; // nothing without a budget or without samples
};

constexpr auto members(Record<LatencySummary>)
{
    return record(required("operation", &LatencySummary::operation), required("measure", &LatencySummary::measure),
                  optional("budget_p95_micros", &LatencySummary::budget), required("count", &LatencySummary::count),
                  required("p50_micros", &LatencySummary::median),
                  required("p95_micros", &LatencySummary::percentile95),
                  required("max_micros", &LatencySummary::maximum),
                  optional("within_budget", &LatencySummary::withinBudget));
}

LatencySummary summarize(std::string_view operation, std::string_view measure, const LatencyHistogram& latency,
                         std::optional<std::uint64_t> budgetMicroseconds = {});

} // namespace korvo
