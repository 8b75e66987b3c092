/*
 * Drives a ReplyText in a real window with mouse and key events, then checks what is selected,
 * copied, opened, drawn and told to a screen reader. The fixture gives each test the same five
 * blocks, already laid out and shown. Tests find their points by words of the text through `at`,
 * so they don't depend on fixed coordinates. `selected` reads the selection itself and `copied`
 * the clipboard, which changes only once something is copied.
 */
#include "content/views/ReplyText.h"

#include "design/shown/testing/ViewTest.h"

#include <QtGui/QAccessible>
#include <QtGui/QClipboard>
#include <QtGui/QGuiApplication>
#include <QtTest/QTest>

#include <gmock/gmock.h>

namespace korvo::content {
namespace {

using korvo::testing::settle;

QString copied() { return QGuiApplication::clipboard()->text(); }

// Blocks 0 to 4 are a paragraph, code, a table, a list item and a line with a link. The no-break
// space, the tab, the spaces at a line's end and the bullet inside the code are there because
// copying has to keep them.
const std::string markdown = "One\u00a0first paragraph that is there to be read.\n\n"
                             "```cpp\n\tint a;  \n• b\n```\n\n"
                             "| h | i |\n|---|---|\n| c | **d** |\n\n"
                             "- an item\n\n"
                             "The [last](https://example.org) line";

// Members go in reverse order, so `reply` is destroyed before the window whose content item is its
// parent, and before the style it points to.
struct ReplyTextTest : ::testing::Test {
    ReplyTextTest()
    {
        QFont words("Geist"), code("Geist Mono");
        words.setPixelSize(14);
        code.setPixelSize(12);
        style.setProperty("font", words);
        style.setProperty("codeFont", code);
        style.ink = Qt::black;
        style.selection = Qt::green;
        window.resize(500, 700);
        reply.setWidth(460);
        reply.setPosition({20, 20});
        reply.setStyle(&style);
        reply.setReply(Reply::read(markdown));
        window.show();
        settle(window);
    }

    // A point in the window at the start of this text.
    QPoint at(const char* text)
    {
        // Searches the text of the blocks, not the markdown, so "last" is found without its
        // brackets. The first block that has the words wins. The offset counts bytes, as `Place`
        // is given here.
        const Blocks& blocks = reply.reply().blocks();
        // The caret stands on the edge between two characters; one pixel to the right puts the
        // point on the character behind it.
        for (std::uint32_t block = 0; block < blocks.size(); ++block)
            if (const std::size_t place = blocks[block]->text.find(text); place != std::string::npos)
                return reply.mapToScene(reply.caretAt({block, static_cast<std::uint32_t>(place)}).center()).toPoint() + QPoint(1, 0);
        ADD_FAILURE() << text;
        return {};
    }
    // So many clicks one after the other.
    void click(QPoint point, int count, Qt::KeyboardModifiers modifiers = {})
    {
        // The jump of ten seconds keeps a new series from being counted on from the last one.
        // Within a series events are 1 ms apart: two clicks from time 1 come at 10002 to 10005,
        // however slow the machine is.
        time += 10'000;
        for (int done = 0; done < count; ++done)
            for (const QEvent::Type type : {QEvent::MouseButtonPress, QEvent::MouseButtonRelease}) {
                const bool isPress = type == QEvent::MouseButtonPress;
                // The last button argument is what is still held after the event, so a release has
                // none.
                QMouseEvent event(type, point, window.mapToGlobal(point), Qt::LeftButton, isPress ? Qt::LeftButton : Qt::NoButton, modifiers);
                event.setTimestamp(++time);
                QCoreApplication::sendEvent(&window, &event);
            }
    }
    QString selected() { return reply.selection() ? reply.selection()->text() : QString(); }
    void press(QKeySequence::StandardKey key) { QTest::keySequence(&window, QKeySequence(key)); }

    quint64 time = 1;
    ReplyStyle style;
    QQuickWindow window;
    ReplyText reply{window.contentItem()};
};

TEST_F(ReplyTextTest, OneDragSelectsOverCodeAndTables)
{
    QTest::mousePress(&window, Qt::LeftButton, {}, at("paragraph"));
    QTest::mouseMove(&window, at("int a"));
    // 200 pixels behind the start of "line" is past the end of the text, so the drag takes in the
    // whole last line.
    QTest::mouseMove(&window, at("line") + QPoint(200, 0));
    QTest::mouseRelease(&window, Qt::LeftButton, {}, at("line") + QPoint(200, 0));
    press(QKeySequence::Copy);
    // Blocks are joined by one line break, a table becomes rows with bars, and the marks of bold
    // text and links are gone.
    EXPECT_EQ(copied(), "paragraph that is there to be read.\n\tint a;  \n• b\n| h | i |\n| --- | --- |\n| c | d |\n•\tan item\nThe last line");
    press(QKeySequence::SelectAll);
    press(QKeySequence::Copy);
    EXPECT_TRUE(copied().startsWith("One\u00a0first")) << copied().toStdString();
    reply.copyBlock(1);
    EXPECT_EQ(copied(), "\tint a;  \n• b");
}

TEST_F(ReplyTextTest, ClicksSelectWordsAndParagraphsAndShiftExtends)
{
    const QPoint word = at("first") + QPoint(8, 0);
    click(word, 1);
    EXPECT_EQ(selected(), "");
    click(word, 2);
    EXPECT_EQ(selected(), "first");
    click(word, 3);
    EXPECT_EQ(selected(), "One\u00a0first paragraph that is there to be read.");

    click(at("that"), 1);
    // A word step stops at both ends of a word: the selection grows from "t" to "that" and then to
    // "that ".
    press(QKeySequence::SelectNextChar);
    press(QKeySequence::SelectNextWord);
    press(QKeySequence::SelectNextWord);
    EXPECT_EQ(selected(), "that ");
    press(QKeySequence::SelectEndOfLine);
    EXPECT_EQ(selected(), "that is there to be read.");
    press(QKeySequence::SelectEndOfDocument);
    EXPECT_TRUE(selected().endsWith("last line"));
    // With Shift the click moves only the caret. The anchor stays before "that", so the selection
    // shrinks from the end of the document.
    click(at("is there"), 1, Qt::ShiftModifier);
    EXPECT_EQ(selected(), "that ");
    QTest::keyClick(&window, Qt::Key_Escape);
    EXPECT_EQ(selected(), "");
}

TEST_F(ReplyTextTest, StaysAsItIsWhileItGrows)
{
    reply.setGrowing(true);
    std::string text = markdown + "\n\n";
    reply.setReply(Reply().grown(text));
    click(at("first") + QPoint(8, 0), 2);
    settle(window);
    // Taken with "first" marked, so the comparisons below cover the mark as well as the text.
    const QImage before = window.grabWindow().copy(0, 0, 500, 180);
    for (int word = 0; word < 300; ++word) {
        // Each twentieth word, beginning with word 0, ends a sentence and starts a list item, so
        // both the last block and the number of blocks grow.
        text += word % 20 ? "more " : "more **words**.\n\n- and `code` ";
        reply.setReply(reply.reply().grown(text));
        // Settling only at every fiftieth word lets many changes arrive between two layouts.
        if (word % 50 == 0)
            settle(window);
    }
    settle(window);
    EXPECT_EQ(window.grabWindow().copy(0, 0, 500, 180), before);
    EXPECT_EQ(selected(), "first");
    reply.setGrowing(false);
    settle(window);
    EXPECT_EQ(window.grabWindow().copy(0, 0, 500, 180), before);
    EXPECT_EQ(selected(), "first");
}

TEST_F(ReplyTextTest, OpensLinksByClickButNotAfterADrag)
{
    QStringList opened;
    QObject::connect(&reply, &ReplyText::linkActivated, [&](const QString& address) { opened.push_back(address); });
    QTest::mouseClick(&window, Qt::LeftButton, {}, at("last") + QPoint(5, 0));
    QTest::mousePress(&window, Qt::LeftButton, {}, at("last") + QPoint(5, 0));
    QTest::mouseMove(&window, at("line"));
    QTest::mouseRelease(&window, Qt::LeftButton, {}, at("line"));
    // One address only: the click opened it, and the press that moved off the link added nothing.
    EXPECT_EQ(opened, QStringList("https://example.org"));
}

TEST_F(ReplyTextTest, WorksWithoutAMouse)
{
    QStringList opened;
    QObject::connect(&reply, &ReplyText::linkActivated, [&](const QString& address) { opened.push_back(address); });
    reply.forceActiveFocus(Qt::TabFocusReason);
    // Without a click the caret starts at 0. The two steps go to 3, behind "One", and to 4, behind
    // the no-break space.
    press(QKeySequence::MoveToNextWord);
    press(QKeySequence::MoveToNextWord);
    press(QKeySequence::SelectNextWord);
    EXPECT_EQ(selected(), "first");
    press(QKeySequence::MoveToNextLine);
    press(QKeySequence::SelectNextLine);
    // One line break means that the selection reaches from one line into the next.
    EXPECT_EQ(selected().count('\n'), 1) << selected().toStdString();
    // Tab goes to the only link there is, and Return opens it.
    QTest::keyClick(&window, Qt::Key_Tab);
    QTest::keyClick(&window, Qt::Key_Return);
    EXPECT_EQ(opened, QStringList("https://example.org"));
}

TEST_F(ReplyTextTest, ForgetsItsCaretInAShorterText)
{
    // Leaves the caret in block 4, which the next reply no longer has. When the focus returns,
    // selecting has to begin at the start of the new text.
    click(at("last"), 1);
    reply.setFocus(false);
    reply.setReply(Reply::read("Short"));
    settle(window);
    reply.forceActiveFocus(Qt::TabFocusReason);
    press(QKeySequence::SelectNextWord);
    EXPECT_EQ(selected(), "Short");
}

TEST_F(ReplyTextTest, KnowsWhereALineStandsThoughWhatIsAboveWasNeverLaidOut)
{
    std::string text;
    for (int part = 0; part < 2000; ++part)
        text += fmt::format("Paragraph {} with a few words, so that some take more than one line of the narrow column.\n\n", part);
    reply.setViewBottom(700);
    reply.setReply(Reply::read(text));
    settle(window);
    // Far below the view, so the heights above it may still be estimates.
    const Place place{1500, 10};
    const double top = reply.topOf(place);
    reply.setViewTop(top), reply.setViewBottom(top + 700);
    settle(window);
    // The top is asked for anew, since it may have moved when the pieces around it were laid out.
    // What has to hold is that `topOf` and `placeAt` agree.
    EXPECT_EQ(reply.placeAt({0, reply.topOf(place) + 5}).block, 1500);
    while (reply.measure(50)) {}
    const double height = reply.implicitHeight();
    reply.setViewTop(0), reply.setViewBottom(700);
    settle(window);
    EXPECT_EQ(reply.implicitHeight(), height); // all heights are known now
}

TEST_F(ReplyTextTest, SpeaksItsParagraphs)
{
    QAccessibleInterface* spoken = QAccessible::queryAccessibleInterface(&reply);
    ASSERT_TRUE(spoken);
    // The view reaches down to 1e9 unless it is set, so all five blocks count as in sight.
    ASSERT_EQ(spoken->childCount(), 5);
    EXPECT_EQ(spoken->child(1)->text(QAccessible::Name), "C++ code\n\tint a;  \n• b");
    // The heading row is not counted among the rows.
    EXPECT_EQ(spoken->child(2)->text(QAccessible::Name), "Table, 1 rows\nh\ti\nc\td");
    EXPECT_EQ(spoken->child(3)->text(QAccessible::Name), "• an item");
    EXPECT_TRUE(spoken->child(3)->rect().isValid());
}

} // namespace
} // namespace korvo::content
