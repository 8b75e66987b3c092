#include "app/thread/views/ShownThread.h"
#include "app/thread/views/ThreadView.h"
#include "client/defaults/Settings.h"
#include "client/observe/SocketLoop.h"
#include "base/testing/TemporaryFolder.h"
#include "design/shown/testing/Picture.h"
#include "design/shown/testing/ViewTest.h"

#include <QtQml/QQmlComponent>
#include <fmt/format.h>
#include <gtest/gtest.h>

namespace korvo::views {
namespace {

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

TEST(ThreadPage, ShowsAConversation)
{
    testing::TemporaryFolder folder;
    LoopThread client;
    Defaults defaults(folder.path(), client);
    Settings settings(defaults);
    testing::views().share("Settings", settings);

    ConversationSnapshot snapshot{.turns = {{.id = "turn", .startedAt = noon, .endedAt = noon + 61'000}}};
    const auto add = [&](ConversationItem item) {
        item.id = fmt::format("{}", snapshot.items.size());
        item.turnId = "turn";
        item.admittedAt = noon;
        snapshot.items.push_back(std::make_shared<const ConversationItem>(std::move(item)));
    };
    using enum ProviderRecordKind;
    add({.kind = Message, .role = MessageRole::User, .text = "The reconnect test fails about once in twenty runs. Can you find out why?"});
    add({.kind = ToolCall, .name = "Read", .stepState = core::StepState::Succeeded, .toolId = "a", .path = "relay/Connection.cpp"});
    add({.kind = Command, .name = "Bash", .stepState = core::StepState::Failed, .exitCode = 1, .toolId = "b", .command = "ctest -R reconnect"});
    add({.kind = Message, .role = MessageRole::Assistant,
         .text = "It's a race, not a slow machine. The relay sometimes answers **before** anyone listens:\n\n```cpp\nauto answer = relay.listen(route);\n```\n\n- Listen first\n- Then dial"});
    Thread thread;
    thread.show(snapshot, noon);

    QQmlComponent component(&testing::views().engine());
    component.setData(page, {});
    ASSERT_TRUE(component.isReady()) << component.errorString().toStdString();
    auto* const shown = show(thread, nullptr);
    std::unique_ptr<QQuickWindow> window(
        qobject_cast<QQuickWindow*>(component.createWithInitialProperties({{"thread", QVariant::fromValue<QObject*>(shown)}})));
    ASSERT_TRUE(window) << component.errorString().toStdString();
    shown->setParent(window.get());
    testing::settle(*window);
    EXPECT_TRUE(window->findChild<ThreadView*>("thread")->atEnd());
    EXPECT_TRUE(views::looksLike(*window, "conversation"));
}

} // namespace
} // namespace korvo::views
