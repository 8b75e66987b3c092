/*
 * Checks the system clock by taking each reading between two of the standard library's, so no
 * tolerance is needed.
 */
#include "base/Clock.h"

#include <gtest/gtest.h>

#include <chrono>

namespace korvo {
namespace {

TEST(Clock, AgreesWithTheStandardLibrarys)
{
    using namespace std::chrono;
    // Each of our readings falls between two of the library's.
    const auto steady = steady_clock::now().time_since_epoch();
    const nanoseconds monotonic(systemClock().monotonicNanoseconds());
    EXPECT_LE(steady, monotonic);
    EXPECT_LE(monotonic, steady_clock::now().time_since_epoch());

    // Rounded down as ours is. Otherwise a start at 5.0007 s would seem later than our reading of
    // 5.000 s in the same millisecond.
    const auto before = floor<milliseconds>(system_clock::now().time_since_epoch());
    const milliseconds wall(systemClock().unixMilliseconds().value());
    const seconds whole(systemClock().hostNowSeconds().value());
    const auto after = floor<milliseconds>(system_clock::now().time_since_epoch());
    EXPECT_LE(before, wall);
    EXPECT_LE(wall, after);
    EXPECT_LE(floor<seconds>(before), whole);
    EXPECT_LE(whole, floor<seconds>(after));
}

} // namespace
} // namespace korvo
