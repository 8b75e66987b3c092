/*
 * Pins the exact wording of each duration style and of the diff counts. The durations sit mostly
 * at the edges where rounding or a change of unit shows. The expected texts are English, the
 * language in force when nobody has called speak().
 */
#include "localization/DiffStat.h"
#include "localization/Duration.h"

#include <gtest/gtest.h>

namespace korvo {
namespace {

using namespace std::chrono_literals;
using durations::Seconds;

TEST(Duration, IsWrittenInFiveStyles)
{
    struct Case {
        // Works for the four styles that take seconds; step() takes milliseconds and is checked
        // separately below.
        std::string (*write)(Seconds);
        double seconds;
        std::string_view text;
    };
    constexpr Case cases[] = {
        {durations::clock, 3599.9, "59:59"},
        {durations::clock, 3600, "1:00:00"},
        {durations::clock, 65, "1:05"},
        {durations::clock, -5, "0:00"},
        {durations::compact, -30, "1s"},
        {durations::compact, 0.5, "1s"},
        {durations::compact, 59.4, "59s"},
        {durations::compact, 59.5, "1m"},
        {durations::compact, 119.9, "2m"},
        {durations::compact, 3659, "1h"},
        {durations::compact, 3725, "1h 2m"},
        {durations::spoken, 59.9, "59 seconds"},
        {durations::spoken, 3661, "1 hour, 1 minute, 1 second"},
        {durations::spoken, 3600, "1 hour"},
        {durations::spoken, -1, "0 seconds"},
        {durations::coarseAge, -7200, "0h"},
        {durations::coarseAge, 172'799, "47h"},
        {durations::coarseAge, 172'800, "2d"},
        {durations::coarseAge, 71 * 3600, "2d"},
    };
    // The number of seconds is printed on failure, as the loop alone wouldn't tell which case it
    // was.
    for (const Case& one : cases)
        EXPECT_EQ(one.write(Seconds(one.seconds)), one.text) << one.seconds;

    // These two are exact ties, 4.25 and 4.75, and so show rounding to the even digit.
    EXPECT_EQ(durations::step(4250ms), "4.2 sec");
    EXPECT_EQ(durations::step(4750ms), "4.8 sec");
    EXPECT_EQ(durations::step(59'999ms), "60.0 sec");
    EXPECT_EQ(durations::step(60s), "1:00");
    EXPECT_EQ(durations::step(75min), "75:00");
    EXPECT_EQ(durations::step(-500ms), "-0.5 sec");
}

TEST(DiffStat, KeepsItsOrder)
{
    // The escapes spell out the isolates and the minus sign, which are invisible or easily
    // mistaken in an editor.
    EXPECT_EQ(diffStat(1234, 5), "\u2066+1234 \u22125\u2069");
    // The plus sign is fixed text, so a negative count shows both signs.
    EXPECT_EQ(diffStat(-1, 0), "\u2066+-1 \u22120\u2069");
}

} // namespace
} // namespace korvo
