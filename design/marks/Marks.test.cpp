/*
 * Pins down the orb's dots and the liquid shape with worked numbers: how many dots there are, how
 * bright the moods get, where the bodies stand along the way, and that the outline closes. The
 * shape tests share one set of ends.
 */
#include "design/marks/LiquidShape.h"
#include "design/marks/OrbDots.h"

#include <gtest/gtest.h>

#include <algorithm>

namespace korvo {
namespace {

TEST(OrbDots, FillADiscWithARim)
{
    // Dots across, dots in all, dots on the rim.
    constexpr std::tuple<int, int, int> cases[] = {{9, 61, 24}, {11, 89, 28}, {13, 129, 32}, {15, 177, 40}, {17, 221, 44}, {19, 277, 52}};
    for (const auto [count, all, rim] : cases) {
        EXPECT_EQ(orbDots(count).size(), static_cast<std::size_t>(all));
        EXPECT_EQ(std::ranges::count_if(orbDots(count), [](const OrbDot& dot) { return dot.sweep.has_value(); }), rim);
    }
    const auto at = [](int column, int row) {
        // Column and row must name a dot on the rim, as neither the search result nor `sweep` is
        // checked.
        return *std::ranges::find_if(orbDots(9), [&](const OrbDot& dot) { return dot.column == column && dot.row == row; })->sweep;
    };
    // The sweep runs clockwise from the top: right is a quarter, left three quarters.
    EXPECT_DOUBLE_EQ(at(4, 0), 0);
    EXPECT_DOUBLE_EQ(at(8, 4), 0.25);
    EXPECT_DOUBLE_EQ(at(0, 4), 0.75);
}

TEST(OrbDots, AreAsManyAsFit)
{
    // Covers both limits and the rounding to odd: 96 gives 10.33, then 10, then 11.
    constexpr std::pair<double, int> cases[] = {{0, 9}, {64, 9}, {96, 11}, {120, 13}, {220, 17}, {300, 19}, {5000, 19}};
    for (const auto [side, count] : cases)
        EXPECT_EQ(orbDotsFor(side), count) << side;
}

TEST(OrbDots, TellRestingFromSpeakingAtAGlance)
{
    for (const OrbDot& dot : orbDots(13)) {
        EXPECT_LE(orbLevel(lookOf(dot, {.time = 0.6, .mood = OrbMood::Resting}).light), 1);
        // Row 6 is the middle of 13, which is lit however high the column reaches.
        if (dot.row == 6)
            EXPECT_GE(orbLevel(lookOf(dot, {.time = 0.6, .mood = OrbMood::Speaking, .voice = 0.8}).light), 4);
    }
}

const LiquidEnds ends{.capsule = {{150, 420}, 300, 40},
                      .sphere = {{150, 100}, 200, 200},
                      .leading = Body{{-30, 420}, 40, 40},
                      .trailing = Body{{330, 420}, 40, 40}};

void expectNear(const Body& body, double left, double top, double width, double height)
{
    EXPECT_NEAR(body.middle.x - body.width / 2, left, 1e-3);
    EXPECT_NEAR(body.middle.y - body.height / 2, top, 1e-3);
    EXPECT_NEAR(body.width, width, 1e-3);
    EXPECT_NEAR(body.height, height, 1e-3);
}

TEST(LiquidShape, GoesFromTheBoxToTheSphereAndBeyond)
{
    const LiquidShape still = liquidAt(ends, 0, true);
    // Two bodies and two drops.
    ASSERT_EQ(still.bodies.size(), 4u);
    EXPECT_EQ(still.bodies[0], ends.capsule);
    EXPECT_EQ(still.bodies[2], *ends.leading);

    const LiquidShape early = liquidAt(ends, 0.25, true);
    expectNear(early.bodies[0], 21.7638, 308.513, 256.4725, 62.974);
    expectNear(early.bodies[1], 14.3587, 355.6472, 271.2825, 48.7055);
    EXPECT_NEAR(early.bodies[2].width / 2, 16.0771, 1e-3);
    // The same progress on the way back: the second body is now nearer to the sphere than the
    // first.
    expectNear(liquidAt(ends, 0.25, false).bodies[1], 26.6544, 269.4121, 246.6912, 76.868);

    const LiquidShape over = liquidAt(ends, 1.1, true);
    // The drops have merged long before.
    ASSERT_EQ(over.bodies.size(), 2u);
    expectNear(over.bodies[0], 36, -18, 228, 172);
}

TEST(LiquidShape, HasAnOutlineThatCloses)
{
    for (const double progress : {0.0, 0.2, 0.5, 1.0}) {
        const LiquidShape shape = liquidAt(ends, progress, true);
        const auto rings = outlineOf(shape, 400, 500, 3);
        ASSERT_FALSE(rings.empty());
        for (const auto& ring : rings) {
            const Place first = ring.front(), last = ring.back();
            // Neighbouring points lie on one square of side 3, whose diagonal is about 4.24, so a
            // closed ring stays below 5.
            EXPECT_LT(std::hypot(first.x - last.x, first.y - last.y), 5);
            // Crossings are interpolated on straight lines, so they lie only near the true
            // outline.
            for (const Place& place : ring)
                EXPECT_NEAR(shape.distance(place), 0, 0.5);
        }
    }
}

} // namespace
} // namespace korvo
