/*
 * Checks the histogram at the edges of its buckets, at full counters and with a clock that runs
 * backwards. Expected quantiles are bucket bounds, or the largest sample where that is smaller or
 * lies above the last bound.
 */
#include "base/LatencyHistogram.h"

#include <gtest/gtest.h>

namespace korvo {
namespace {

constexpr std::uint64_t largest = static_cast<std::uint64_t>(-1);

TEST(LatencyHistogram, FilesEachDurationInItsBucket)
{
    struct Case {
        std::uint64_t nanoseconds;
        std::size_t bucket;
    };
    for (const auto& [nanoseconds, bucket] : {Case{0, 0}, Case{10'000, 0}, Case{10'001, 1}, Case{5'000'000'000, 11},
                                              Case{5'000'000'001, 12}, Case{largest, 12}}) {
        LatencyHistogram histogram;
        histogram.add(nanoseconds);
        EXPECT_EQ(histogram.counts[bucket], 1u) << nanoseconds;
        // With a single sample the maximum caps the bucket's bound, so the estimate is exact.
        EXPECT_EQ(histogram.quantile(500), nanoseconds);
    }
}

TEST(LatencyHistogram, EstimatesQuantiles)
{
    LatencyHistogram histogram;
    EXPECT_EQ(histogram.quantile(950), 0u);
    for (int i = 0; i < 10; ++i)
        histogram.add(20'000u);
    EXPECT_EQ(histogram.quantile(500), 20'000u); // the bucket's bound is above the largest sample
    EXPECT_EQ(histogram.quantile(950), 20'000u);

    for (int i = 0; i < 10; ++i)
        histogram.add(700'000u);
    histogram.add(7'000'000'000u);
    // Even 0 thousandths ask for the first sample, which is reported as its bucket's bound.
    EXPECT_EQ(histogram.quantile(0), 50'000u);
    EXPECT_EQ(histogram.quantile(476), 50'000u); // the 10th of 21
    // The 11th sample is the first of 700'000, in the bucket up to 1'000'000.
    EXPECT_EQ(histogram.quantile(477), 1'000'000u);
    EXPECT_EQ(histogram.quantile(1000), 7'000'000'000u);
}

TEST(LatencyHistogram, StopsInsteadOfStartingOver)
{
    LatencyHistogram histogram, other;
    histogram.add(largest);
    histogram.add(5u);
    // Only the sum is full; the counters stop independently of each other.
    EXPECT_EQ(histogram.sumNanoseconds, largest);
    EXPECT_EQ(histogram.count, 2u);

    other.count = largest;
    other.counts[0] = largest;
    other.merge(histogram);
    EXPECT_EQ(other.count, largest);
    EXPECT_EQ(other.counts[0], largest);
    EXPECT_EQ(other.counts[12], 1u);
    // The full first bucket alone reaches the rank, although the sample in the last one is larger.
    EXPECT_EQ(other.quantile(1000), 10'000u);
}

TEST(LatencyHistogram, TakesNoTimeWhenTheClockRanBackwards)
{
    LatencyHistogram histogram;
    histogram.add(500, 200);
    EXPECT_EQ(histogram.maximumNanoseconds, 0u);
    histogram.add(200, 500);
    EXPECT_EQ(histogram.maximumNanoseconds, 300u);
}

} // namespace
} // namespace korvo
