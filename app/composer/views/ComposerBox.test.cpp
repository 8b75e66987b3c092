/*
 * Types into a real ComposerBox in a window and checks that the words stay with their session.
 * Session 1 gets a text while its agent works, session 2 takes its place, and then session 1
 * returns, stopped, with its text intact. Two pictures check the look along the way. settle()
 * comes before the checks, so that the view has caught up with the composer.
 */
#include "app/composer/views/ShownComposer.h"
#include "base/testing/TemporaryFolder.h"
#include "client/store/AppDatabase.h"
#include "core/testing/SessionEvents.h"
#include "design/shown/testing/Picture.h"
#include "design/shown/testing/ViewTest.h"

#include <QtQml/QQmlComponent>
#include <QtTest/QTest>
#include <gtest/gtest.h>

namespace korvo::views {
namespace {

// The field takes the focus once the box is complete, so that the keys sent to the window end up
// in it. The composer is a required property and has to be given when the window is created.
constexpr const char* page = R"(
    import QtQuick
    import Korvo.App.Composer
    import Korvo.Models
    Window {
        id: window
        required property Composer composer
        width: 560; height: 260; visible: true
        color: Theme.canvas
        ComposerBox {
            anchors { left: parent.left; right: parent.right; bottom: parent.bottom; margins: 16 }
            composer: window.composer
            Component.onCompleted: field.edit.forceActiveFocus()
        }
    })";

// Live in each case, so the button is never off because the computer is away.
SessionEntryPointer session(int number, SessionEntry::Group group, std::vector<protocol::QueuedInput> queued = {}, bool isStopped = false)
{
    return std::make_shared<const SessionEntry>(SessionEntry{.id = std::to_string(number),
                                                             .target = core::targetOf(1, number),
                                                             .isLive = true,
                                                             .agent = "Claude Code",
                                                             .group = group,
                                                             .queued = std::move(queued),
                                                             .isStopped = isStopped});
}

TEST(ComposerBox, KeepsWhatIsWrittenWithItsSession)
{
    using Group = SessionEntry::Group;
    const std::vector<protocol::QueuedInput> queued = {{.command = "a", .text = "Use the preset of the nightly runs"},
                                                       {.command = "b", .text = "Then write a test"}};
    testing::TemporaryFolder folder;
    const auto database = AppDatabase::open(folder / "client/sessions.sqlite").value();
    // It gets no host, because nothing is sent here. It is declared before the window, so the view
    // is gone before the composer that it shows.
    Composer composer(nullptr, *database);
    composer.show(session(1, Group::Working, queued));

    QQmlComponent component(&testing::views().engine());
    component.setData(page, {});
    ASSERT_TRUE(component.isReady()) << component.errorString().toStdString();
    auto* const shown = show(composer, nullptr);
    std::unique_ptr<QQuickWindow> window(
        qobject_cast<QQuickWindow*>(component.createWithInitialProperties({{"composer", QVariant::fromValue<QObject*>(shown)}})));
    ASSERT_TRUE(window) << component.errorString().toStdString();
    // As its parent, the window deletes it along with itself.
    shown->setParent(window.get());
    testing::settle(*window);
    // The box is still empty and the agent works, which makes it "stop"; with text it would be
    // "queue".
    EXPECT_EQ(composer.does(), "stop");
    for (const char letter : std::string("Don't"))
        QTest::keyClick(window.get(), letter);
    testing::settle(*window);
    EXPECT_EQ(composer.text(), "Don't");
    EXPECT_TRUE(looksLike(*window, "queue"));

    composer.show(session(2, Group::Idle));
    testing::settle(*window);
    EXPECT_EQ(composer.text(), "");
    // This letter belongs to session 2 and must not turn up in the text of session 1 below.
    QTest::keyClick(window.get(), 'x');
    // Stopped with two messages in the queue, which is what makes the composer held.
    composer.show(session(1, Group::Idle, queued, true));
    testing::settle(*window);
    EXPECT_EQ(composer.text(), "Don't");
    composer.say("The agent is still busy with your last message.");
    testing::settle(*window);
    EXPECT_TRUE(looksLike(*window, "held"));
}

} // namespace
} // namespace korvo::views
