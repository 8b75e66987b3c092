/*
 * Checks that changes of desktop settings reach an open window without disturbing its user. A fake
 * portal on the test's own message bus emits the signals, Desktop hears them and passes them to
 * the surroundings, and the window's bindings follow the theme made from those. The test types
 * first, then changes colours, text size, contrast and animations in turn, waiting for the effect,
 * and at last compares text, focus and scroll position.
 */
#include "base/testing/BusService.h"
#include "base/testing/MessageBus.h"
#include "design/Desktop.h"
#include "design/shown/testing/ViewTest.h"

#include <QtQml/QQmlComponent>
#include <QtTest/QTest>
#include <gtest/gtest.h>
#include <systemd/sd-bus.h>

namespace korvo {
namespace {

// Canvas and ink are two separate bindings, which is what lets the test notice a frame with only
// one of them changed. The other properties bring the inner state out to where C++ can read it.
constexpr const char* window = R"(
    import QtQuick
    import Korvo.Models
    Window {
        width: 300; height: 200; visible: true; color: Theme.canvas
        property color ink: Theme.ink
        property double size: Theme.type.row.pixelSize
        property double place: page.contentY
        property string typed: field.text
        property bool isTyping: field.activeFocus
        Flickable {
            id: page
            anchors.fill: parent; contentHeight: 2000; contentY: 700
            TextInput { id: field; y: 750; focus: true; color: Theme.ink; font: Theme.type.row }
        }
    }
)";

// The desktop is changed while somebody is typing.
TEST(Surroundings, ChangeAllThatIsShownAtOnceAndNothingElse)
{
    const testing::MessageBus daemon;
    // Must be set before Desktop is made below, so that its connections lead to the test's bus and
    // not to the real desktop.
    setenv("DBUS_SESSION_BUS_ADDRESS", daemon.address().c_str(), 1);
    setenv("DBUS_SYSTEM_BUS_ADDRESS", daemon.address().c_str(), 1);
    // Answers ReadAll with an empty map, so no setting is known at the start and each later one
    // comes by signal.
    testing::BusService portal(daemon.address(), "org.freedesktop.portal.Desktop", "/org/freedesktop/portal/desktop",
                               {{"ReadAll", [](sd_bus_message* call) {
                                     return sd_bus_reply_method_return(call, "a{sa{sv}}", 0);
                                 }}});
    // The value goes through C's variable arguments, so its C++ type must fit the letter: 1u for
    // "u", 2.0 for "d", an int for "b".
    const auto change = [&](const char* group, const char* key, const char* type, auto value) {
        portal.run([&](sd_bus* connection) {
            sd_bus_emit_signal(connection, "/org/freedesktop/portal/desktop", "org.freedesktop.portal.Settings",
                               "SettingChanged", "ssv", group, key, type, value);
        });
    };

    views::Views& views = testing::views();
    LoopThread client;
    const Desktop desktop(views.surroundings, client, std::chrono::seconds(30));
    QQmlComponent component(&views.engine());
    component.setData(window, {});
    const std::unique_ptr<QQuickWindow> shown(qobject_cast<QQuickWindow*>(component.create()));
    ASSERT_TRUE(shown) << component.errorString().toStdString();
    shown->requestActivate();
    // A field has active focus only in an active window, so typing has to wait for this.
    ASSERT_TRUE(QTest::qWaitForWindowActive(shown.get()));
    for (const char letter : std::string_view("hello"))
        QTest::keyClick(shown.get(), letter);
    const QColor lightCanvas = shown->color();
    const QColor lightInk = shown->property("ink").value<QColor>();

    int frames = 0;
    // Looks at each frame just before it's drawn. Both colours must still be the first ones or
    // both must have changed.
    QObject::connect(shown.get(), &QQuickWindow::afterAnimating, shown.get(), [&] {
        ++frames;
        EXPECT_EQ(shown->color() == lightCanvas, shown->property("ink").value<QColor>() == lightInk) << "half a change";
    });
    change("org.freedesktop.appearance", "color-scheme", "u", 1u);
    EXPECT_TRUE(QTest::qWaitFor([&] { return frames > 0 && shown->color() != lightCanvas; }, 30'000));
    change("org.gnome.desktop.interface", "text-scaling-factor", "d", 2.0);
    EXPECT_TRUE(QTest::qWaitFor([&] { return shown->property("size") == 26; }, 30'000));
    // The window binds to neither of these, so the theme itself is asked.
    change("org.freedesktop.appearance", "contrast", "u", 1u);
    change("org.gnome.desktop.interface", "enable-animations", "b", 0);
    EXPECT_TRUE(QTest::qWaitFor([&] { return views.theme.strong() && views.theme.calm(); }, 30'000));

    // These would be lost if the window or its items were made anew instead of updated.
    EXPECT_EQ(shown->property("typed"), "hello");
    EXPECT_EQ(shown->property("isTyping"), true);
    EXPECT_EQ(shown->property("place"), 700);
}

} // namespace
} // namespace korvo
