/*
 * Loads a QML window around a `ThreadView`, fills it with messages and checks, through real
 * layout, where rows stand as others are added, measured or cleared. `say` appends to one growing
 * snapshot and shows it whole to `thread`, from which the view gets its rows. Layout runs on the
 * event loop, so a test settles the window after a change before it reads a position.
 */
#include "app/thread/views/ThreadView.h"

#include "app/thread/views/ShownThread.h"
#include "design/shown/testing/ViewTest.h"

#include <QtQml/QQmlComponent>
#include <fmt/format.h>
#include <gtest/gtest.h>

namespace korvo::views {
namespace {

// Both roles use one delegate that wraps its text, so the height of a row depends on its text. The
// fixture finds the view by its `objectName`.
constexpr const char* page = R"(
    import QtQuick
    import Korvo.App.Thread
    Window {
        id: window
        required property var thread
        width: 600; height: 400; visible: true
        ThreadView {
            objectName: "thread"
            anchors.fill: parent
            glides: false
            rows: window.thread.rows
            delegates: ({you: words, agent: words})
            Component {
                id: words
                Text {
                    property var row
                    text: row.text
                    wrapMode: Text.Wrap
                    font { family: "Geist"; pixelSize: 14 }
                }
            }
        }
    })";

class ThreadViewTest : public ::testing::Test {
protected:
    ThreadViewTest()
    {
        // The lengths run through 0 to 599 without order (row 1 has 37 letters, row 17 has 29), so
        // that rows wrap to different heights.
        for (int count = 0; count < 500; ++count)
            say(fmt::format("{} {}", count, std::string((count * 37) % 600, 'w')));
        QQmlComponent component(&testing::views().engine());
        component.setData(page, {});
        auto* const shown = show(thread, nullptr);
        window.reset(qobject_cast<QQuickWindow*>(
            component.createWithInitialProperties({{"thread", QVariant::fromValue<QObject*>(shown)}})));
        EXPECT_TRUE(window) << component.errorString().toStdString();
        // As a child of the window, `shown` goes with it. `window` is declared after `thread` and
        // so is destroyed first, which keeps `shown` from outliving the thread it shows.
        shown->setParent(window.get());
        view = window->findChild<ThreadView*>("thread");
        testing::settle(*window);
    }

    void say(std::string text)
    {
        // The id is the index in the snapshot: the constructor uses "0" to "499", and the first
        // text that a test says is "500".
        ConversationItem item{.id = fmt::format("{}", snapshot.items.size()), .kind = ProviderRecordKind::Message};
        item.role = MessageRole::User;
        item.text = std::move(text);
        snapshot.items.push_back(std::make_shared<const ConversationItem>(std::move(item)));
        thread.show(snapshot, 0);
    }

    ConversationSnapshot snapshot;
    Thread thread;
    std::unique_ptr<QQuickWindow> window;
    ThreadView* view = nullptr;
};

TEST_F(ThreadViewTest, FollowsTheEndUntilSomebodyReads)
{
    EXPECT_TRUE(view->atEnd());
    say("more");
    testing::settle(*window);
    EXPECT_TRUE(view->atEnd());
    EXPECT_LT(view->yOf("500"), view->height());

    view->scrollBy(-900);
    testing::settle(*window);
    // Row 480 stands before the new ones, so its place must stay exactly the same while they come
    // in below.
    const qreal before = view->yOf("480");
    say(std::string(900, 'x'));
    say("and more");
    testing::settle(*window);
    EXPECT_FALSE(view->atEnd());
    // "more" came while the view was at its end and isn't counted; the two texts after the scroll
    // are.
    EXPECT_EQ(view->missed(), 2);
    EXPECT_EQ(view->yOf("480"), before);
    view->scrollToEnd();
    testing::settle(*window);
    EXPECT_TRUE(view->atEnd());
    EXPECT_EQ(view->missed(), 0);
}

TEST_F(ThreadViewTest, BeginsAnotherConversationAtItsEnd)
{
    // The view leaves its end first, so that being there later must come from the new
    // conversation.
    view->scrollBy(-900);
    testing::settle(*window);
    thread.clear();
    testing::settle(*window);
    snapshot = {};
    for (int count = 0; count < 50; ++count)
        say("another");
    testing::settle(*window);
    EXPECT_TRUE(view->atEnd());
    EXPECT_EQ(view->missed(), 0);
}

TEST_F(ThreadViewTest, KeepsItsPlaceWhileRowsAboveAreMeasuredAndAdded)
{
    view->scrollTo(0.5);
    testing::settle(*window);
    int seen = 0;
    // Rows above the top edge have a negative y, so this stops at the first one that begins inside
    // the view.
    while (view->yOf(QString::number(seen)) < 0)
        ++seen;
    const QString row = QString::number(seen);
    const qreal before = view->yOf(row);
    const qreal share = view->share();
    // A changed share shows that measuring went on. Without this wait the next check could pass
    // before anything had moved.
    ASSERT_TRUE(testing::waitUntil([&] { return view->share() != share; })) << "rows out of sight get measured";
    EXPECT_NEAR(view->yOf(row), before, 1);

    std::vector<ConversationItemPointer> earlier;
    for (int count = 0; count < 30; ++count)
        earlier.push_back(std::make_shared<const ConversationItem>(ConversationItem{
            .id = fmt::format("earlier {}", count), .kind = ProviderRecordKind::Message, .text = std::string(count * 20, 'e')}));
    thread.addEarlier(earlier, false, 0);
    testing::settle(*window);
    EXPECT_NEAR(view->yOf(row), before, 1);
}

} // namespace
} // namespace korvo::views
