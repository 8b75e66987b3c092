/*
 * Gathers timing and work counts from many threads under locks, and hands out copies as snapshots.
 * An interval goes into the sample for its operation, stage and outcome, then into the trace if
 * there is one. Sums stop at their largest value instead of wrapping, and a flag that is never
 * reset tells that this happened.
 */
#include "client/log/timing/Collector.h"

#include <algorithm>
#include <time.h>

namespace korvo::timing {

Instant now()
{
    timespec time;
    if (::clock_gettime(CLOCK_MONOTONIC, &time) != 0)
        return std::nullopt;
    return static_cast<std::uint64_t>(time.tv_sec) * 1'000'000'000 + static_cast<std::uint64_t>(time.tv_nsec);
}

void WorkCounters::count(Kind kind, std::uint64_t amount)
{
    const auto place = static_cast<std::size_t>(kind);
    const std::scoped_lock lock(mutex_);
    saturated_ |= !add(values_[place], amount);
    saturated_ |= !add(observations_[place], 1);
}

WorkCounters::Snapshot WorkCounters::snapshot() const
{
    const std::scoped_lock lock(mutex_);
    Snapshot snapshot{saturated_, {}};
    // A kind that was never counted gets no value, which differs from one counted with an amount
    // of 0.
    for (std::size_t place = 0; place < kindCount; ++place)
        snapshot.counts.push_back({static_cast<Kind>(place), observations_[place],
                                   observations_[place] ? std::optional(values_[place]) : std::nullopt});
    return snapshot;
}

void Sample::record(Instant start, Instant end)
{
    saturated |= !add(attempts, 1);
    // An attempt without a usable duration counts as unavailable and leaves sum, maximum and
    // histogram alone.
    if (!start || !end || *end < *start) {
        saturated |= !add(unavailable, 1);
        return;
    }
    const std::uint64_t duration = *end - *start;
    saturated |= !add(sumNanoseconds, duration);
    maximumNanoseconds = std::max(maximumNanoseconds, duration);
    // Finds the first bound that isn't below the duration: 100'000 falls into bin 0, 100'001 into
    // bin 1. Above the last bound the result is the end, index 7, which is the extra bin.
    const auto* bound = std::ranges::lower_bound(bounds, duration);
    saturated |= !add(histogram[static_cast<std::size_t>(bound - bounds.begin())], 1);
}

Collector::Collector(std::unique_ptr<StoreTiming> store, std::unique_ptr<Trace> trace)
    : store(std::move(store)), trace(std::move(trace)), samples_(operationCount * stageCount * outcomeCount)
{}

void Collector::observe(const Interval& interval)
{
    // Operation 1, stage 63 and outcome 2 give row 1 * 64 + 63 = 127 and place 127 * 3 + 2 = 383.
    // `snapshot` undoes this by division, so both must change together.
    const std::size_t row = static_cast<std::size_t>(interval.operation) * stageCount +
                            static_cast<std::size_t>(interval.stage);
    {
        const std::scoped_lock lock(mutex_);
        samples_[row * outcomeCount + static_cast<std::size_t>(interval.outcome)].record(interval.start, interval.end);
    }
    // Outside the lock, so threads may reach the trace in another order than the samples.
    if (trace)
        trace->add(interval);
}

std::vector<Collector::Metric> Collector::snapshot() const
{
    const std::scoped_lock lock(mutex_);
    std::vector<Metric> metrics;
    for (std::size_t place = 0; place < samples_.size(); ++place)
        if (samples_[place].attempts > 0)
            metrics.push_back({static_cast<Operation>(place / outcomeCount / stageCount),
                               static_cast<Stage>(place / outcomeCount % stageCount),
                               static_cast<Outcome>(place % outcomeCount), samples_[place]});
    return metrics;
}

} // namespace korvo::timing
