/*
 * Runs the content views in a real window and checks what a user would get from them: pixels,
 * clipboard, scroll position and focus. `Page` compiles a piece of QML, shows it and sends it
 * wheel events, and each test makes its own. The engine and the surroundings are shared by all
 * tests, so whatever a test changes there has to be put back.
 */
#include "content/views/DiffText.h"
#include "content/views/ReplyText.h"

#include "base/testing/TemporaryFolder.h"
#include "design/shown/testing/Picture.h"
#include "design/shown/testing/ViewTest.h"

#include <QtGui/QClipboard>
#include <QtGui/QGuiApplication>
#include <QtQml/QQmlComponent>
#include <QtTest/QTest>

#include <gmock/gmock.h>

#include <fstream>

#include <sys/stat.h>

namespace korvo::content {
namespace {

using korvo::testing::settle;

std::string copied() { return QGuiApplication::clipboard()->text().toStdString(); }

// A window with some QML in it.
struct Page {
    // QML that doesn't compile throws with the component's own errors, so a test stops there and
    // not later at a null root. The window has to be active before a test goes on, since key
    // presses depend on focus.
    explicit Page(const QByteArray& qml, QVariantMap values = {})
    {
        component.setData("import QtQuick\nimport Korvo.Content\nimport Korvo.Design\nimport Korvo.Models\n" + qml, QUrl("qrc:/test.qml"));
        root.reset(qobject_cast<QQuickItem*>(component.createWithInitialProperties(values)));
        if (!root)
            throw std::runtime_error(component.errorString().toStdString());
        root->setParentItem(window.contentItem());
        window.resize(700, 700);
        window.show();
        window.requestActivate();
        EXPECT_TRUE(QTest::qWaitForWindowActive(&window));
        settle(window);
    }
    template <class Item>
    Item& find() { return *root->findChild<Item*>(); }
    // Sends only an angle, no pixel delta, which `DiffText` halves: -240 scrolls down by 120.
    // Events come 10 ms apart and so read as one turn of the wheel; a test that wants a new turn
    // moves `time` on first.
    void turnWheel(QPointF at, int by, Qt::KeyboardModifiers modifiers = {})
    {
        QWheelEvent event(at, window.mapToGlobal(at), {}, {0, by}, Qt::NoButton, modifiers, Qt::NoScrollPhase, false);
        event.setTimestamp(time += 10);
        QCoreApplication::sendEvent(&window, &event);
        settle(window);
    }

    quint64 time = 1'000'000;
    QQmlComponent component{&korvo::testing::views().engine()};
    QQuickWindow window;
    // Declared last so that it is destroyed first, while the window and the component still exist.
    std::unique_ptr<QQuickItem> root;
};

// Looks through the item and all its visual descendants for a visible text whose markdown is
// exactly this; a part of a longer text doesn't count.
bool shows(const QQuickItem& item, std::string_view markdown)
{
    const auto* text = qobject_cast<const ReplyText*>(&item);
    return (text && text->isVisible() && text->reply().markdown() == markdown)
        || std::ranges::any_of(item.childItems(), [&](QQuickItem* child) { return shows(*child, markdown); });
}

// The stream closes at the end of the statement, so git finds the whole text on disk.
void write(const std::filesystem::path& path, const std::string& text) { std::ofstream(path) << text; }
std::string read(const std::filesystem::path& path)
{
    std::ostringstream text;
    text << std::ifstream(path).rdbuf();
    return text.str();
}

TEST(ReplyView, SetsAPageWell)
{
    Page page("Rectangle { color: Theme.canvas; width: 700; height: 700; property alias markdown: reply.markdown\n"
              "ReplyView { id: reply; x: 40; y: 20; width: 620; isGrowing: true } }",
              {{"markdown", "# Heading\n\nSome **words** with `code` and a [link](https://x.org), which go on so that they need another line of "
                            "the column.\n\n1. one\n2. two\n   - three\n\n> quoted\n\n```cpp\nreturn \"text\"; // why\n```\n\n| a | b |\n|---|--:|\n| c "
                            "| 1 |\n\n```diff\n--- a/x\n+++ b/x\n@@ -1 +1 @@\n-old\n+new\n```\n\nand it goes on"}});
    // The same page is compared in both looks, which also shows that a change of theme reaches a
    // view that is already there.
    for (const bool isDark : {false, true}) {
        korvo::testing::views().surroundings.isDark = isDark;
        settle(page.window);
        EXPECT_TRUE(views::looksLike(page.window, isDark ? "reply-dark" : "reply"));
    }
    // The surroundings outlive this test, and the next ones would be drawn dark.
    korvo::testing::views().surroundings.isDark = false;
}

TEST(DiffCard, ShowsAndCopiesALongDiffThatGitTakes)
{
    // Every file loses its odd lines and gets some new ones, one of which looks like a header.
    const korvo::testing::TemporaryFolder folder;
    const std::string git = "cd " + folder.path().string() + " && git -c user.name=a -c user.email=a@a ";
    for (int file = 0; file < 4; ++file) {
        std::string text;
        for (int line = 0; line < 4150; ++line)
            text += fmt::format("{} line\n", line);
        write(folder.path() / fmt::format("{}.txt", file), text);
    }
    ASSERT_EQ(std::system((git + "init -q && " + git + "add . && " + git + "commit -qm a").c_str()), 0);
    std::string changed;
    for (int line = 0; line < 4150; ++line)
        changed += line % 2 ? "" : line % 10 ? fmt::format("{} line\n", line) : "-- new\n\n";
    for (int file = 0; file < 4; ++file)
        write(folder.path() / fmt::format("{}.txt", file), changed);
    // The patch is written beside the folder, not in it, so that it isn't part of the repository.
    // The checkout brings the old files back, which the copied patch is applied to further down.
    ASSERT_EQ(std::system((git + "diff > ../" + folder.path().filename().string() + ".diff; " + git + "checkout -q .").c_str()), 0);
    const std::filesystem::path patch = folder.path().string() + ".diff";
    const std::string diff = read(patch);
    // Each file has 1660 kept, 2490 removed and 830 added lines, 4980 together, so four files make
    // at least 19,920.
    ASSERT_GT(std::ranges::count(diff, '\n'), 19'000);

    Page page("ReplyView { width: 600; viewBottom: 700 }", {{"markdown", QString::fromStdString("Here:\n\n```diff\n" + diff + "```\n")}});
    // A text of this length is read on another thread, so the counts are 0 at first.
    ASSERT_TRUE(korvo::testing::waitUntil([&] { return page.find<DiffText>().added() > 0; }));
    settle(page.window);
    auto& lines = page.find<DiffText>();
    EXPECT_EQ(lines.files().size(), 4);
    EXPECT_EQ(lines.height(), 540);

    // The copy has to be a patch that git takes and that leads to the very same file, not just
    // something that looks like the diff.
    lines.copy();
    write(patch, copied());
    EXPECT_EQ(std::system((git + "apply " + patch.string()).c_str()), 0);
    EXPECT_EQ(read(folder.path() / "3.txt"), changed);
    std::filesystem::remove(patch);

    // It scrolls, and what a turn of the wheel has begun with keeps it.
    page.turnWheel({300, 300}, -240);
    EXPECT_EQ(lines.contentY(), 120);
    // This would go 600 up from 120, and stops at 0.
    page.turnWheel({300, 300}, 1200);
    EXPECT_EQ(lines.contentY(), 0);
    // After this pause the next event starts a new turn. It starts outside the card, so the event
    // over the card belongs to that turn and mustn't scroll the diff.
    page.time += 1000;
    page.turnWheel({300, 20}, -240); // begins above the card
    page.turnWheel({300, 300}, -240);
    EXPECT_EQ(lines.contentY(), 0);
}

TEST(Pictures, AreShownFromRegularFilesOfThisComputerAlone)
{
    const korvo::testing::TemporaryFolder folder;
    QImage image(200, 100, QImage::Format_RGB32);
    image.fill(Qt::red);
    ASSERT_TRUE(image.save(QString::fromStdString(folder / "a chart.png")));
    // Opening a pipe that nobody writes to blocks, so a view that tried to read it would hang
    // here.
    ASSERT_EQ(::mkfifo((folder / "pipe.png").c_str(), 0600), 0);
    Page page("ReplyView { width: 600 }", {{"folder", QString::fromStdString(folder.path().string())},
                                             {"markdown", "![pipe](pipe.png)\n\n![chart](a%20chart.png)\n\n![far](https://x.org/a.png)"}});
    // Counts the red pixels in column 100, which a picture 200 wide at the left edge crosses. 100
    // red rows mean that the chart is shown once, at its full height.
    const auto red = [&] { // as high as the picture, wherever it stands
        settle(page.window);
        const QImage shown = page.window.grabWindow();
        int rows = 0;
        for (int y = 0; y < shown.height(); ++y)
            rows += shown.pixelColor(100, y) == QColor(Qt::red);
        return rows;
    };
    EXPECT_TRUE(korvo::testing::waitUntil([&] { return red() == 100; }));
}

TEST(StepPopup, OpensBesideItsRowAndGivesTheFocusBack)
{
    // The step is a plain object here, its page with the keys that `Shape<StepPage>` gives to QML.
    Page page(R"(
        Item {
            id: root
            width: 700; height: 700
            property var step: ({kind: "command", verb: "Ran", target: "npm test", note: "", added: 0, removed: 0, hasFailed: false, title: "npm test",
                page: {title: "", command: "npm test", target: "", output: "1 passed", words: "", diff: "", added: 0, removed: 0,
                       hasFailed: false, ending: "Running", endsBadly: false, isRunning: true, duration: "", fields: [], isEmpty: false}})
            property bool isOpen: popup.isOpen
            StepLine { id: line; objectName: "line"; width: 300; step: root.step; onOpened: popup.open(this) }
            StepPopup { id: popup }
        })");
    auto& line = *page.root->findChild<QQuickItem*>("line");
    line.forceActiveFocus(Qt::TabFocusReason);
    QTest::keyClick(&page.window, Qt::Key_Return);
    settle(page.window);
    EXPECT_TRUE(page.root->property("isOpen").toBool());
    EXPECT_FALSE(line.hasActiveFocus());
    // Searched from the window's content item, since the popup's text needn't stand under the line
    // that opened it.
    EXPECT_TRUE(shows(*page.window.contentItem(), "1 passed"));
    QTest::keyClick(&page.window, Qt::Key_Escape);
    settle(page.window);
    EXPECT_FALSE(page.root->property("isOpen").toBool());
    EXPECT_TRUE(line.hasActiveFocus());
}

TEST(CopyMenu, OffersWhatIsSelectedFirst)
{
    Page page("ReplyView { width: 600; selection: TextSelection {} }", {{"markdown", "Some **words** here"}});
    // Nothing is selected yet, so the first entry, which Return takes, copies the markdown with
    // its "**". Once everything is selected, the first entry copies the selected words without the
    // marks.
    QTest::mouseClick(&page.window, Qt::RightButton, {}, {30, 10});
    settle(page.window);
    QTest::keyClick(&page.window, Qt::Key_Return);
    EXPECT_EQ(copied(), "Some **words** here");
    settle(page.window);
    QTest::keySequence(&page.window, QKeySequence::SelectAll);
    QTest::keyClick(&page.window, Qt::Key_Menu);
    settle(page.window);
    QTest::keyClick(&page.window, Qt::Key_Return);
    EXPECT_EQ(copied(), "Some words here");
}

} // namespace
} // namespace korvo::content
