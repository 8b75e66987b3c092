#pragma once

#include "design/shown/Views.h"
#include "design/shown/WindowLoop.h"

#include <functional>

// For tests in real windows without a screen, with real key and mouse events (QtTest/QTest). Whoever includes this has its
// `main`. A warning from QML fails the test.
namespace korvo::testing {

views::Views& views(); // the program's one

void settle(QQuickWindow& window);            // until all that is due was told and drawn
bool waitUntil(std::function<bool()> happened); // while the window lives; false after ten seconds

} // namespace korvo::testing
