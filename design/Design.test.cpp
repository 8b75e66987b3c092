/*
 * Checks the theme, the session shades, the text steps and the terminal style against fixed
 * numbers. The theme tests share one fixture, in which a theme reads from surroundings that the
 * test changes by hand, so no desktop or bus is needed. The readability test walks through each
 * named theme, light and dark, and holds pairs of words and ground to one limit.
 */
#include "design/TerminalStyle.h"
#include "design/Theme.h"

#include <gtest/gtest.h>

namespace korvo {
namespace {

struct ThemeTest : testing::Test {
    Surroundings surroundings;
    Theme theme{surroundings};
};

TEST_F(ThemeTest, KeepsWhatThePersonColouredThroughAllThemes)
{
    theme.custom = {.grounds = {{Ground::Canvas, {0x112233, 0x445566}}}, .accent = std::nullopt};
    theme.name = AppTheme::BakerBeach;
    EXPECT_EQ(theme.canvas(), Color{0x112233});
    // The person gave no colour for this ground, so Baker Beach's own pair shows through.
    EXPECT_EQ(theme.sidebarSelected(), Color{0xEDE8DE});
    surroundings.isDark = true;
    EXPECT_EQ(theme.canvas(), Color{0x445566});
    EXPECT_EQ(theme.sidebarSelected(), Color{0x212B37});
}

TEST_F(ThemeTest, HasWordsThatCanBeReadOnAnyAccent)
{
    EXPECT_EQ(theme.overAccent(), Color{0xFFFFFF});
    // Pale, dark and middling accents, each with the same value for light and dark.
    for (const std::uint32_t accent : {0xF5E0DCu, 0xFFFF00u, 0x2265B8u, 0x000000u, 0x808080u})
        for (const bool dark : {false, true}) {
            surroundings.isDark = dark;
            theme.custom = {.grounds = {}, .accent = Pair{accent, accent}};
            EXPECT_GE(contrast(theme.overAccent(), theme.accent()), 3) << std::hex << accent;
        }
}

// Each kind of words on each ground where the views put them.
TEST_F(ThemeTest, HasWordsThatCanBeReadInEveryTheme)
{
    for (const AppTheme name : {AppTheme::Hills, AppTheme::LandsEnd, AppTheme::DoloresPark, AppTheme::BakerBeach})
        for (const bool dark : {false, true}) {
            theme.name = name;
            surroundings.isDark = dark;
            // Luminance looks at rgb alone and ignores opacity, so a wash has to be laid on its
            // ground before it is compared.
            const Color canvas = theme.canvas(), washed = over(theme.pressed(), canvas);
            const std::pair<Color, Color> pairs[] = {
                {theme.ink(), canvas},
                {theme.ink(), washed},
                {theme.muted(), canvas},
                {theme.muted(), theme.sidebar()},
                {theme.mutedOnWash(), over(theme.hover(), canvas)},
                {theme.mutedOnWash(), theme.sidebarSelected()},
                {theme.mutedOnWash(), theme.surface()},
                {theme.accent(), canvas},
                {theme.warning(), canvas},
                {theme.danger(), canvas},
                {theme.danger(), theme.sidebar()},
                {theme.overAccent(), theme.accent()},
                {theme.overPoppy(), theme.poppy()},
                {{0xFFFFFF}, theme.destructiveFill()},
                {theme.accentShades.words(), theme.accentShades.container()},
                {theme.poppyShades.words(), theme.poppyShades.container()},
                {theme.dangerShades.words(), theme.dangerShades.container()},
            };
            // The place in the list is printed on failure, since the pairs have no names.
            for (std::size_t place = 0; place < std::size(pairs); ++place)
                EXPECT_GE(contrast(pairs[place].first, pairs[place].second), 4.5)
                    << nameOf(name) << (dark ? ", dark, pair " : ", light, pair ") << place;
        }
}

TEST_F(ThemeTest, TellsItsFollowersWhatTheDesktopChanges)
{
    int told = 0;
    Watcher watcher([&] { ++told; });
    // Reading through the watcher is what makes it follow the row size; a plain read of the theme
    // would tell it nothing.
    const auto size = [&] { return watcher.read([&] { return theme.type.row().size; }); };
    EXPECT_EQ(size(), 13);
    surroundings.textScale = 2;
    // The watcher hears of the change on delivery. The size then doubles with the text scale, from
    // 13 to 26.
    Changes::deliver();
    EXPECT_EQ(told, 1);
    EXPECT_EQ(size(), 26);

    EXPECT_EQ(theme.motion.pulse(), 220);
    surroundings.wantsLessMotion = true;
    // Pulse has no timing for less motion, so nothing is left of it, while Unfold falls back to
    // its fade of 0.15 seconds.
    EXPECT_EQ(theme.motion.pulse(), 0);
    EXPECT_EQ(theme.motion.unfold(), 150);
}

TEST(SessionShades, StayTheSameForever)
{
    // For "a" the hash is 5381 * 33 + 97 = 177670, whose lowest two bits are 2. A change to the
    // hash would recolour existing sessions, and stops the build here.
    static_assert(shadeOfSession("") == 1 && shadeOfSession("a") == 2 && shadeOfSession("abc") == 3);
}

TEST(TextSteps, GoBothWays)
{
    // Sizes far outside the range land on the end steps: 100 on 5 and 0 on -3.
    constexpr std::pair<double, int> cases[] = {{14, 0}, {19, 3}, {100, 5}, {0, -3}, {11.5, -3}, {17, 2}, {21, 4}};
    for (const auto [size, step] : cases)
        EXPECT_EQ(textStepOfSize(size), step) << size;
    // Step 0 leaves even an odd size such as 10.3 as it is.
    EXPECT_EQ(scaledToStep(10.3, 0), 10.3);
    EXPECT_EQ(scaledToStep(10, 1), 10.5);
    EXPECT_EQ(scaledToStep(7, -30), 5.5);
}

TEST(TerminalStyle, FollowsTheFileThenThePerson)
{
    TerminalStyle style;
    EXPECT_EQ(style.theme(), TerminalTheme::Meadow);
    EXPECT_EQ(style.font(), "system");
    EXPECT_EQ(style.lineHeight(), 1.25);

    style.chosen = {.theme = TerminalTheme::PaperLight, .font = " Hack ", .lineHeight = 1.333, .smoothing = {}};
    // Each field is settled by itself: the file's theme wins, its blank font and missing line
    // height leave those to the person. 1.333 then goes to the nearest step, 1.35.
    style.inFile = {.theme = TerminalTheme::TokyoNight, .font = "  ", .lineHeight = {}, .smoothing = {}};
    EXPECT_EQ(style.theme(), TerminalTheme::TokyoNight);
    EXPECT_EQ(style.font(), "Hack"); // a blank name chooses nothing
    EXPECT_EQ(style.lineHeight(), 1.35);
    // With the file's choices gone, the person's PaperLight counts again and brings its cursor
    // colour.
    style.inFile = TerminalChoices();
    EXPECT_EQ(style.colors().cursor, 0xD14334u);
}

TEST(TerminalStyle, KeepsLineHeightsInSteps)
{
    // Steps are 0.05 apart from 1 to 1.6. 1.02 is nearer to 1 and 1.026 nearer to 1.05; what lies
    // outside goes to the nearer end.
    constexpr std::pair<double, double> cases[] = {{0.5, 1}, {1.02, 1}, {1.026, 1.05}, {1.27, 1.25}, {1.61, 1.6}, {2, 1.6}};
    for (const auto [value, expected] : cases)
        EXPECT_DOUBLE_EQ(TerminalChoices::lineHeightNear(value), expected) << value;
}

} // namespace
} // namespace korvo
