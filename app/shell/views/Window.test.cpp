/*
 * Opens the main window without handing it an App, lets it settle and checks its title.
 */
#include "design/shown/testing/Picture.h"
#include "design/shown/testing/ViewTest.h"

#include <gtest/gtest.h>

namespace korvo {
namespace {

TEST(MainWindow, Opens)
{
    const auto window = testing::views().open("Korvo.App.Shell", "MainWindow");
    testing::settle(*window);
    EXPECT_EQ(window->title(), "Korvo");
}

} // namespace
} // namespace korvo
