/*
 * Runs GoogleTest inside a Qt application without a screen, and holds the loop and the views that
 * its tests share. The environment is set first, then come the application, the message handler
 * and the loop; the views are built when a test first asks for them. At the end the views go
 * before the loop, and both before the application.
 */
#include "design/shown/testing/ViewTest.h"

#include <QtCore/QDeadlineTimer>
#include <QtGui/QGuiApplication>
#include <gtest/gtest.h>

namespace korvo::testing {
namespace {

std::optional<views::WindowLoop> loop;
std::optional<views::Views> shown;

// A fault that a view tells is the test's.
void tell(QtMsgType type, const QMessageLogContext& place, const QString& text)
{
    if (type == QtDebugMsg || type == QtInfoMsg)
        return;
    ADD_FAILURE() << (place.file ? place.file : "") << ':' << place.line << ": " << text.toStdString();
}

} // namespace

views::Views& views()
{
    if (!shown)
        shown.emplace();
    return *shown;
}

void settle(QQuickWindow& window)
{
    // Delivering changes and drawing can each cause more work, so one round may not be enough.
    for (int round = 0; round < 3; ++round) {
        QCoreApplication::processEvents();
        Changes::deliver();
        window.grabWindow();
    }
}

bool waitUntil(std::function<bool()> happened)
{
    QDeadlineTimer deadline(std::chrono::seconds(10));
    // Asks before it looks at the deadline, so a condition that comes true during the last wait
    // still counts.
    while (!happened()) {
        if (deadline.hasExpired())
            return false;
        QCoreApplication::processEvents(QEventLoop::WaitForMoreEvents, 50);
        Changes::deliver();
    }
    return true;
}

} // namespace korvo::testing

// The `main` of tests that open windows: no screen is needed.
int main(int count, char** arguments)
{
    // Qt reads the platform when the application is made. The second variable also keeps
    // chooseRenderer in Views.cpp from choosing.
    qputenv("QT_QPA_PLATFORM", "offscreen");
    qputenv("QT_QUICK_BACKEND", "software");
    ::testing::InitGoogleTest(&count, arguments);
    QGuiApplication application(count, arguments);
    qInstallMessageHandler(korvo::testing::tell);
    korvo::testing::loop.emplace();
    const int result = RUN_ALL_TESTS();
    korvo::testing::shown.reset();
    korvo::testing::loop.reset();
    return result;
}
