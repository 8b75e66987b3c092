#include "design/shown/testing/ViewTest.h"

#include <QtCore/QDirIterator>
#include <QtQml/QQmlComponent>
#include <QtQuick/QQuickItem>
#include <QtTest/QTest>
#include <gtest/gtest.h>

namespace korvo {
namespace {

// A window with some QML in it.
struct Shown {
    explicit Shown(const QByteArray& qml, QSize size = {600, 400})
    {
        component.setData("import QtQuick\nimport Korvo.Models\nimport Korvo.Design\n" + qml, QUrl("qrc:/test.qml"));
        show(size);
    }
    explicit Shown(const QString& file)
    {
        component.loadUrl(QUrl::fromLocalFile(QDir().absoluteFilePath(file)));
        show({1180, 900});
    }

    void show(QSize size)
    {
        root.reset(qobject_cast<QQuickItem*>(component.create()));
        if (!root)
            throw std::runtime_error(component.errorString().toStdString());
        root->setParentItem(window.contentItem());
        window.resize(size);
        window.show();
        window.requestActivate();
        EXPECT_TRUE(QTest::qWaitForWindowActive(&window));
        testing::settle(window);
    }

    QVariant get(const char* name) const { return root->property(name); }
    QQuickItem& find(const char* name) const { return *root->findChild<QQuickItem*>(name); }
    void click(QQuickItem& item)
    {
        QTest::mouseClick(&window, Qt::LeftButton, {}, item.mapToScene({item.width() / 2, item.height() / 2}).toPoint());
    }
    void press(Qt::Key key, Qt::KeyboardModifiers with = {}) { QTest::keyClick(&window, key, with); }
    void type(const char* text)
    {
        for (; *text; ++text)
            QTest::keyClick(&window, *text);
    }

    QQmlComponent component{&testing::views().engine()};
    QQuickWindow window;
    std::unique_ptr<QQuickItem> root;
};

// The examples show each component in its states; a warning of any of them fails the test.
TEST(Gallery, OpensAllPagesInEveryLook)
{
    auto& views = testing::views();
    int pages = 0;
    for (QDirIterator files("design/views", {"*.gallery.qml"}); files.hasNext();) {
        const QString file = files.next();
        SCOPED_TRACE(file.toStdString());
        ++pages;
        Shown page(file);
        for (const bool dark : {false, true}) {
            views.surroundings.isDark = dark;
            views.surroundings.wantsContrast = dark;
            views.surroundings.wantsLessMotion = dark;
            views.surroundings.textScale = dark ? 2 : 1;
            testing::settle(page.window);
        }
        views.surroundings.isDark = false;
        views.surroundings.wantsContrast = false;
        views.surroundings.wantsLessMotion = false;
        views.surroundings.textScale = 1;
    }
    EXPECT_GE(pages, 8);
}

} // namespace
} // namespace korvo
