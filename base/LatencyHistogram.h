#pragma once

#include <array>
#include <cstdint>

namespace korvo {

// How long an operation takes: durations in nanoseconds, counted in fixed buckets. Plain counters, which stop at their
// largest value instead of starting over; whoever shares one between threads guards it.
struct LatencyHistogram {
    // The longest duration of each bucket but the last, which takes everything above.
    static constexpr std::array<std::uint64_t, 12> bounds = {
        10'000,      50'000,      100'000,     500'000,       1'000'000,     5'000'000,
        10'000'000,  50'000'000,  100'000'000, 500'000'000,   1'000'000'000, 5'000'000'000,
    };

    std::array<std::uint64_t, bounds.size() + 1> counts{};
    std::uint64_t count = 0;
    std::uint64_t sumNanoseconds = 0;
    std::uint64_t maximumNanoseconds = 0;

    void add(std::uint64_t nanoseconds);

    // The time between two readings of the monotonic clock; none where it seems to have run backwards.
    void add(std::int64_t start, std::int64_t end);

    void merge(const LatencyHistogram& other);

    // The duration that this many of a thousand samples don't exceed (500: the median), as far as the buckets tell;
    // 0 without samples.
    std::uint64_t quantile(unsigned thousandths) const;

    friend bool operator==(const LatencyHistogram&, const LatencyHistogram&) = default;
};

} // namespace korvo
