/*
 * Counts timed attempts, including those without a usable time, and condenses a histogram into a
 * summary in whole microseconds.
 */
#include "base/LatencyReport.h"

namespace korvo {

bool TimedAttempts::add(std::int64_t start, std::int64_t end)
{
    ++attempts;
    // A start of 0 or less counts as no reading. Such attempts stay out of `elapsed`.
    if (start <= 0 || end < start) {
        ++unavailable;
        return false;
    }
    elapsed.add(start, end);
    return true;
}

LatencySummary summarize(std::string_view operation, std::string_view measure, const LatencyHistogram& latency,
                         std::optional<std::uint64_t> budgetMicroseconds)
{
    const std::uint64_t percentile95 = latency.quantile(950);
    LatencySummary summary{
        .operation = operation,
        .measure = measure,
        .budget = budgetMicroseconds,
        .count = latency.count,
        .median = latency.quantile(500) / 1'000,
        .percentile95 = percentile95 / 1'000,
        .maximum = latency.maximumNanoseconds / 1'000,
    };
    // Compared in nanoseconds, before rounding down: 1'999 ns shows as 1 µs but exceeds a budget
    // of 1. Without samples or budget there is no verdict.
    if (budgetMicroseconds && latency.count != 0)
        summary.withinBudget = percentile95 <= *budgetMicroseconds * 1'000;
    return summary;
}

} // namespace korvo
