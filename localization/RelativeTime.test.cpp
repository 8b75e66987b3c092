/*
 * Checks the wording around the limits between units, with a fixed present so that the results
 * don't hang on the computer's clock.
 */
#include "localization/RelativeTime.h"

#include <gtest/gtest.h>

namespace korvo {
namespace {

TEST(RelativeTime, CountsMinutesThenDaysOfTheCalendar)
{
    constexpr std::int64_t now = 1'700'000'000'000, minute = 60'000, hour = 60 * minute;
    const struct {
        std::int64_t age;
        const char* words;
    } cases[] = {{-6 * minute, "at an unknown time"}, {-4 * minute, "just now"}, {59'900, "just now"}, {minute, "1 min. ago"},
                 {23 * hour, "23 hr. ago"},           {25 * hour, "yesterday"},  {72 * hour, "3 days ago"}};
    // The age is subtracted, so negative ones lie in the future.
    for (const auto& each : cases)
        EXPECT_EQ(relativeTime(now - each.age, now), each.words) << each.age;
}

} // namespace
} // namespace korvo
