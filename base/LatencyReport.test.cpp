/*
 * Checks the JSON that latency summaries and timed attempts turn into. Samples go in as
 * nanoseconds, while a summary and its budget speak of microseconds.
 */
#include "base/LatencyReport.h"

#include <gtest/gtest.h>

namespace korvo {
namespace {

TEST(LatencyReport, TellsWhetherABudgetIsKept)
{
    const auto reportOf = [](std::initializer_list<std::uint64_t> samples, std::optional<std::uint64_t> budget) {
        LatencyHistogram latency;
        for (const std::uint64_t sample : samples)
            latency.add(sample);
        return json::toText(summarize("session.list", "dispatch", latency, budget)).value();
    };
    const std::string begin = R"({"operation":"session.list","measure":"dispatch",)";
    EXPECT_EQ(reportOf({}, 50'000), begin + R"("budget_p95_micros":50000,"count":0,"p50_micros":0,"p95_micros":0,)"
                                            R"("max_micros":0})");
    // The median of 20'999 ns is told as 50 µs, not 21, while the 95th percentile is the maximum
    // itself, 49'000'000 / 1000.
    EXPECT_EQ(reportOf({20'999, 49'000'000}, 50'000),
              begin + R"("budget_p95_micros":50000,"count":2,"p50_micros":50,"p95_micros":49000,"max_micros":49000,)"
                      R"("within_budget":true})");
    // A sample right at the budget keeps it, as 50'000 µs are 50'000'000 ns; one nanosecond more
    // breaks it.
    EXPECT_TRUE(reportOf({50'000'000}, 50'000).contains(R"("within_budget":true)"));
    EXPECT_TRUE(reportOf({50'000'001}, 50'000).contains(R"("within_budget":false)"));
    EXPECT_EQ(reportOf({2'000}, {}), begin + R"("count":1,"p50_micros":2,"p95_micros":2,"max_micros":2})");
}

TEST(LatencyReport, CountsAttemptsThatCouldNotBeTimed)
{
    TimedAttempts attempts;
    // A missing start and a clock that runs backwards count as attempts without a duration. Just
    // 15 - 5 = 10 ns reaches the histogram.
    EXPECT_FALSE(attempts.add(0, 5));
    EXPECT_FALSE(attempts.add(6, 5));
    EXPECT_TRUE(attempts.add(5, 15));
    EXPECT_EQ(json::toText(attempts).value(),
              R"({"attempts":3,"duration_unavailable":2,"elapsed":{"counts":[1,0,0,0,0,0,0,0,0,0,0,0,0],"count":1,)"
              R"("sum_ns":10,"max_ns":10}})");
}

} // namespace
} // namespace korvo
