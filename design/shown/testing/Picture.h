#pragma once

#include <gtest/gtest.h>

#include <source_location>

class QQuickWindow;

namespace korvo::views {

// Whether a window looks as it did when its picture was taken, pictures/NAME.png beside the test. Both are shrunk to a
// quarter first, so that another rasteriser's edges don't matter, but a wrong colour, a missing text or a shifted row does.
// Where there is no picture yet, or with KORVO_TAKE_PICTURES=1, it is taken.
::testing::AssertionResult looksLike(QQuickWindow& window, const char* name,
                                     std::source_location test = std::source_location::current());

} // namespace korvo::views
