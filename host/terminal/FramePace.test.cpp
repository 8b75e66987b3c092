/*
 * Drives `FramePace` with made-up times, so nothing here really waits. One test counts the frames
 * of a simulated second, the other follows single frames from sending to arrival.
 */
#include "host/terminal/FramePace.h"

#include <gtest/gtest.h>

namespace korvo::host {
namespace {

constexpr std::int64_t ms = 1'000'000;
constexpr TerminalOutline outline{.columns = 80, .rows = 24};

TEST(FramePace, ShowsATerminalThatNeverRestsInEvenSteps)
{
    const struct {
        FramePace::Conditions conditions;
        std::int64_t step;
    } cases[] = {{{}, 33}, {{.isSlowClient = true}, 66}, {{.answersKeystrokes = true}, 8}, {{true, true}, 16}};
    for (const auto& [conditions, step] : cases) {
        FramePace pace;
        int frames = 0;
        // Each change puts the rest another 150 ms off, so the step since the last frame decides.
        for (std::int64_t now = 0; now < 1'000 * ms; now += ms) { // something changes each millisecond
            pace.changed(now);
            if (pace.due(outline, conditions) > now)
                continue;
            pace.sent(outline, now);
            pace.arrived();
            ++frames;
        }
        // With a step of 33, frames fall at 0, 33 and so on up to 990: 999 / 33 + 1 = 31.
        EXPECT_EQ(frames, 999 / step + 1);
    }
}

TEST(FramePace, WaitsForTheLastFrameAndForSomethingNew)
{
    FramePace pace;
    EXPECT_LE(pace.due(outline, {}), 0) << "the first frame shows what is there";
    pace.sent(outline, 0);
    pace.changed(10 * ms);
    EXPECT_EQ(pace.due(outline, {}), FramePace::never);
    pace.arrived();
    // 0 + 33 comes before 10 + 150.
    EXPECT_EQ(pace.due(outline, {}), 33 * ms);
    EXPECT_EQ(pace.due({.columns = 100, .rows = 24}, {}), 10 * ms) << "another size is shown at once";
    pace.sent(outline, 33 * ms);
    pace.arrived();
    EXPECT_EQ(pace.due(outline, {}), FramePace::never);
}

} // namespace
} // namespace korvo::host
