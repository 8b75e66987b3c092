/*
 * Loads each gallery page into the shared QML engine, shows it in a window of its own and lets it
 * settle in a light and a dark look. If PICTURES names a folder, both looks are also saved there
 * as images.
 */
#include "design/shown/testing/ViewTest.h"

#include <QtCore/QDirIterator>
#include <QtQml/QQmlComponent>
#include <QtQuick/QQuickItem>
#include <gtest/gtest.h>

namespace korvo::content {
namespace {

// The examples show everything in its states; a warning of any of them fails the test.
TEST(Gallery, OpensAllPagesInEveryLook)
{
    auto& views = korvo::testing::views();
    int pages = 0;
    // The path is relative, so from another working directory no page is found and the count at
    // the end fails.
    for (QDirIterator files("content/views", {"*.gallery.qml"}); files.hasNext(); ++pages) {
        const QString file = files.next();
        SCOPED_TRACE(file.toStdString());
        QQmlComponent component(&views.engine(), QUrl::fromLocalFile(QDir().absoluteFilePath(file)));
        const std::unique_ptr<QQuickItem> page(qobject_cast<QQuickItem*>(component.create()));
        ASSERT_TRUE(page) << component.errorString().toStdString();
        QQuickWindow window;
        window.resize(1180, 900);
        page->setParentItem(window.contentItem());
        window.show();
        for (const bool isDark : {false, true}) {
            views.surroundings.isDark = isDark;
            views.surroundings.textScale = isDark ? 2 : 1;
            korvo::testing::settle(window);
            if (const QString folder = qEnvironmentVariable("PICTURES"); !folder.isEmpty()) {
                // Fits the window to the whole page, so that the picture isn't cut off at 900.
                window.resize(1180, static_cast<int>(page->implicitHeight()));
                korvo::testing::settle(window);
                window.grabWindow().save(QString("%1/%2-%3.png").arg(folder, QFileInfo(file).baseName(), isDark ? "dark" : "light"));
            }
        }
        // The surroundings outlive this page, so they are put back for the next one.
        views.surroundings.isDark = false;
        views.surroundings.textScale = 1;
    }
    EXPECT_EQ(pages, 2);
}

} // namespace
} // namespace korvo::content
