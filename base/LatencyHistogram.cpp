/*
 * Sorts durations into buckets and estimates quantiles from the bucket counts alone, as single
 * samples aren't kept. Both ways of adding and `merge` go through counters that stop at their
 * largest value.
 */
#include "base/LatencyHistogram.h"

#include <algorithm>
#include <limits>

namespace korvo {
namespace {

void addUpTo(std::uint64_t& counter, std::uint64_t more)
{
    if (__builtin_add_overflow(counter, more, &counter))
        counter = std::numeric_limits<std::uint64_t>::max();
}

} // namespace

void LatencyHistogram::add(std::uint64_t nanoseconds)
{
    // Finds the first bound that isn't below the duration, so bounds are inclusive: 10'000 goes to
    // bucket 0, 10'001 to bucket 1. Above all bounds the index is that of the extra last bucket.
    const auto bucket = std::ranges::lower_bound(bounds, nanoseconds) - bounds.begin();
    addUpTo(counts[static_cast<std::size_t>(bucket)], 1);
    addUpTo(count, 1);
    addUpTo(sumNanoseconds, nanoseconds);
    maximumNanoseconds = std::max(maximumNanoseconds, nanoseconds);
}

void LatencyHistogram::add(std::int64_t start, std::int64_t end)
{
    add(end > start ? static_cast<std::uint64_t>(end - start) : 0u);
}

void LatencyHistogram::merge(const LatencyHistogram& other)
{
    for (std::size_t bucket = 0; bucket < counts.size(); ++bucket)
        addUpTo(counts[bucket], other.counts[bucket]);
    addUpTo(count, other.count);
    addUpTo(sumNanoseconds, other.sumNanoseconds);
    maximumNanoseconds = std::max(maximumNanoseconds, other.maximumNanoseconds);
}

std::uint64_t LatencyHistogram::quantile(unsigned thousandths) const
{
    if (count == 0)
        return 0;
    // 128 bits, as a counter that stopped at its largest value would overflow here.
    __extension__ using Wide = unsigned __int128;
    // Rounded up: of 21 samples, 476 thousandths give rank 10 and 477 give 11. At least 1, or 0
    // thousandths would match an empty first bucket.
    const Wide rank = std::max<Wide>(1, (Wide{count} * thousandths + 999) / 1000);
    Wide below = 0;
    for (std::size_t bucket = 0; bucket < bounds.size(); ++bucket) {
        below += counts[bucket];
        if (below >= rank)
            return std::min(bounds[bucket], maximumNanoseconds);
    }
    return maximumNanoseconds;
}

} // namespace korvo
