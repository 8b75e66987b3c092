/*
 * Loads a ThreadPage into a real window and checks how it looks and how it scrolls while text is
 * being selected. Each test fills a Thread from a snapshot, wraps it with show() and hands the
 * result to the window as an initial property. Settings have to be shared before that, and the
 * window has to settle before anything is measured or compared.
 */
#include "app/thread/views/ShownThread.h"
#include "app/thread/views/ThreadView.h"
#include "client/defaults/Settings.h"
#include "client/observe/SocketLoop.h"
#include "base/testing/TemporaryFolder.h"
#include "design/shown/testing/Picture.h"
#include "design/shown/testing/ViewTest.h"

#include <QtGui/QClipboard>
#include <QtGui/QGuiApplication>
#include <QtQml/QQmlComponent>
#include <QtTest/QTest>
#include <fmt/format.h>
#include <gtest/gtest.h>

namespace korvo::views {
namespace {

// The thread is a required property, so the window can't be created without one. The mouse
// positions below count on this size.
constexpr const char* page = R"(
    import QtQuick
    import Korvo.App.Thread
    import Korvo.Models
    Window {
        id: window
        required property Thread thread
        width: 720; height: 640; visible: true
        color: Theme.canvas
        ThreadPage { anchors.fill: parent; thread: window.thread }
    })";

constexpr std::int64_t noon = 1'700'000'000'000;

// They stay: views keep what was shared with them.
void shareSettings()
{
    static const testing::TemporaryFolder folder;
    // The order matters: the defaults are built from the folder and the client, and the settings
    // from the defaults.
    struct Kept {
        LoopThread client;
        Defaults defaults{folder.path(), client};
        Settings settings{defaults};
    };
    // Never deleted, so nothing that still refers to it at exit is left with a dead object.
    static Kept& kept = *new Kept;
    // A static's initializer runs once, so the second test that calls this doesn't share the
    // settings again.
    static const bool isShared = (testing::views().share("Settings", kept.settings), true);
    static_cast<void>(isShared);
}

TEST(ThreadPage, ShowsAConversation)
{
    shareSettings();
    // The turn has ended after 61 seconds, so the page shows finished work and nothing depends on
    // a running clock.
    ConversationSnapshot snapshot{.turns = {{.id = "turn", .startedAt = noon, .endedAt = noon + 61'000}}};
    const auto add = [&](ConversationItem item) {
        item.id = fmt::format("{}", snapshot.items.size());
        item.turnId = "turn";
        item.admittedAt = noon;
        snapshot.items.push_back(std::make_shared<const ConversationItem>(std::move(item)));
    };
    using enum ProviderRecordKind;
    add({.kind = Message, .role = MessageRole::User, .text = "The reconnect test fails about once in twenty runs. Can you find out why?"});
    // One step that succeeded and one that failed, side by side, so the picture covers both.
    add({.kind = ToolCall, .name = "Read", .stepState = core::StepState::Succeeded, .toolId = "a", .path = "relay/Connection.cpp"});
    add({.kind = Command, .name = "Bash", .stepState = core::StepState::Failed, .exitCode = 1, .toolId = "b", .command = "ctest -R reconnect"});
    add({.kind = Message, .role = MessageRole::Assistant,
         .text = "It's a race, not a slow machine. The relay sometimes answers **before** anyone listens:\n\n```cpp\nauto answer = relay.listen(route);\n```\n\n- Listen first\n- Then dial"});
    // Declared before the window and so destroyed after it, together with what the window owns.
    Thread thread;
    thread.show(snapshot, noon);

    QQmlComponent component(&testing::views().engine());
    component.setData(page, {});
    ASSERT_TRUE(component.isReady()) << component.errorString().toStdString();
    // Has no parent yet; the window takes it over below, once it exists.
    auto* const shown = show(thread, nullptr);
    std::unique_ptr<QQuickWindow> window(
        qobject_cast<QQuickWindow*>(component.createWithInitialProperties({{"thread", QVariant::fromValue<QObject*>(shown)}})));
    // Creation returns null on an error in the QML, and the component then knows the reason.
    ASSERT_TRUE(window) << component.errorString().toStdString();
    shown->setParent(window.get());
    testing::settle(*window);
    EXPECT_TRUE(window->findChild<ThreadView*>("thread")->atEnd());
    EXPECT_TRUE(views::looksLike(*window, "conversation"));
}

TEST(ThreadPage, ScrollsWithASelectionThatLeavesIt)
{
    shareSettings();
    std::string text;
    for (int line = 0; line < 200; ++line)
        text += fmt::format("Line {}.\n\n", line);
    // All 200 lines are one reply and so one row, far taller than the window: the selection has to
    // scroll within a row.
    ConversationItem reply{.id = "0", .kind = ProviderRecordKind::Message, .role = MessageRole::Assistant, .text = text};
    Thread thread;
    thread.show({.items = {std::make_shared<const ConversationItem>(reply)}}, noon);
    QQmlComponent component(&testing::views().engine());
    component.setData(page, {});
    auto* const shown = show(thread, nullptr);
    std::unique_ptr<QQuickWindow> window(
        qobject_cast<QQuickWindow*>(component.createWithInitialProperties({{"thread", QVariant::fromValue<QObject*>(shown)}})));
    ASSERT_TRUE(window) << component.errorString().toStdString();
    shown->setParent(window.get());
    testing::settle(*window);

    auto& view = *window->findChild<ThreadView*>("thread");
    const double before = view.start();
    // Presses near the bottom, drags upwards to begin a selection, then leaves the window by its
    // top edge.
    QTest::mousePress(window.get(), Qt::LeftButton, {}, {300, 500});
    QTest::mouseMove(window.get(), {300, 300});
    QTest::mouseMove(window.get(), {300, -40});
    // The pointer rests from here on, so the scrolling has to continue by itself. The start is a
    // share of the whole height: 0.2 is about 40 of the 200 lines.
    EXPECT_TRUE(testing::waitUntil([&] { return view.start() < before - 0.2; }));
    QTest::mouseRelease(window.get(), Qt::LeftButton, {}, {300, -40});
    testing::settle(*window);
    const double after = view.start();
    testing::settle(*window);
    // Two settled readings are equal only if letting go of the button has stopped the scrolling.
    EXPECT_EQ(view.start(), after);
    QTest::keySequence(window.get(), QKeySequence::Copy);
    // The 40 lines scrolled past and those between the top edge and the press make more than 50,
    // so text that has left the view is copied too.
    EXPECT_GT(QGuiApplication::clipboard()->text().count("Line"), 50);
}

} // namespace
} // namespace korvo::views
