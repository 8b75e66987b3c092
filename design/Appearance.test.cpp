/*
 * Checks that settings win over the desktop's wishes, that "system" gives way to the desktop
 * again, and that the theme follows once the loop has run.
 */
#include "base/testing/TemporaryFolder.h"
#include "client/observe/WorkLoop.h"
#include "design/Appearance.h"

#include <gtest/gtest.h>

namespace korvo {
namespace {

TEST(Appearance, IsTheDesktopsUnlessThePersonChose)
{
    const testing::TemporaryFolder folder;
    WorkLoop loop;
    LoopThread writer;
    Defaults defaults(folder.path(), writer);
    Settings settings(defaults);
    Surroundings desktop, shown;
    Theme theme(shown);
    desktop.isDark = true;
    desktop.textScale = 1.5;
    // Joins once while it is made, so the first checks need no run of the loop.
    const Appearance appearance(settings, desktop, shown, theme);
    EXPECT_TRUE(theme.dark());
    EXPECT_TRUE(theme.roomy());

    settings.mode = "light";
    settings.theme = "bakerBeach";
    settings.reduceMotion = "reduce";
    settings.canvas = Settings::Color{0x123456, 0x654321};
    loop.runReady();
    EXPECT_FALSE(theme.dark());
    EXPECT_TRUE(theme.calm());
    EXPECT_EQ(theme.name(), AppTheme::BakerBeach);
    EXPECT_EQ(theme.canvas(), Color{0x123456});

    settings.mode = "system";
    loop.runReady();
    // The desktop is still dark, so the dark half of the chosen pair counts.
    EXPECT_EQ(theme.canvas(), Color{0x654321});
}

} // namespace
} // namespace korvo
