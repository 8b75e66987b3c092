/*
 * Runs the components in a real window, drives them with keys, clicks and drops, and reads their
 * QML properties to see what came of it. `Shown` builds that window around a piece of QML or a
 * gallery page and waits until it is active and settled. The surroundings of `testing::views()`
 * are shared by all tests, so one that changes scheme, text scale or motion sets them back at its
 * end. Some tests count frames instead, to find motion that goes on unseen, and one gives a
 * picture to an outside scanner.
 */
#include "design/shown/testing/Picture.h"
#include "design/shown/testing/ViewTest.h"

#include <QtCore/QDir>
#include <QtCore/QDirIterator>
#include <QtCore/QFileInfo>
#include <QtCore/QMimeData>
#include <QtCore/QProcess>
#include <QtCore/QSet>
#include <QtGui/QAccessible>
#include <QtGui/QClipboard>
#include <QtGui/QGuiApplication>
#include <QtQml/QQmlComponent>
#include <QtQuick/QQuickItem>
#include <QtTest/QTest>
#include <gtest/gtest.h>

namespace korvo {
namespace {

// A window with some QML in it.
struct Shown {
    explicit Shown(const char* qml)
    {
        // The imports are put in front, so the tests write just the component itself.
        component.setData(QByteArray("import QtQuick\nimport Korvo.Models\nimport Korvo.Design\n") + qml, QUrl("qrc:/test.qml"));
        show({600, 400});
    }
    explicit Shown(const QUrl& file)
    {
        component.loadUrl(file);
        show({1180, 900});
    }

    void show(QSize size)
    {
        // Anything that isn't an item ends as null here, just like QML that can't be made.
        root.reset(qobject_cast<QQuickItem*>(component.create()));
        // An assertion would only leave this method and let the test go on without a root; an
        // exception ends the test and carries the QML error.
        if (!root)
            throw std::runtime_error(component.errorString().toStdString());
        // This makes it a child in the scene only; `root` still owns it.
        root->setParentItem(window.contentItem());
        window.resize(size);
        window.show();
        window.requestActivate();
        // Keys go to what has the focus in the active window, so nothing may be pressed before.
        EXPECT_TRUE(QTest::qWaitForWindowActive(&window));
        testing::settle(window);
    }

    QVariant get(const char* name) const { return root->property(name); }
    // Searches below the root, not the root itself, and the name has to exist.
    QQuickItem& find(const char* name) const { return *root->findChild<QQuickItem*>(name); }
    void click(QQuickItem& item)
    {
        // Aims at the middle of the item, in the window's coordinates.
        QTest::mouseClick(&window, Qt::LeftButton, {}, item.mapToScene({item.width() / 2, item.height() / 2}).toPoint());
    }
    void press(Qt::Key key, Qt::KeyboardModifiers with = {}) { QTest::keyClick(&window, key, with); }
    void type(const char* text)
    {
        for (; *text; ++text)
            QTest::keyClick(&window, *text);
    }

    // Members go in reverse order: the item first, then its window, then the component that made
    // it.
    QQmlComponent component{&testing::views().engine()};
    QQuickWindow window;
    std::unique_ptr<QQuickItem> root;
};

// The examples show each component in its states; a warning of any of them fails the test. What nobody should change by
// accident is compared with its pictures.
TEST(Gallery, OpensAllPagesInEveryLook)
{
    auto& views = testing::views();
    const QSet<QString> pictured{"Buttons", "Lists"};
    int pages = 0;
    // The path is relative, so the tests have to run from the directory that holds `design`.
    for (QDirIterator files("design/views", {"*.gallery.qml"}); files.hasNext();) {
        const QString file = files.next();
        SCOPED_TRACE(file.toStdString());
        ++pages;
        const QString name = QFileInfo(file).fileName().section('.', 0, 0);
        const bool isPictured = pictured.contains(name);
        // Set before the page is made, so that pages to be pictured open without motion.
        views.surroundings.wantsLessMotion = isPictured;
        Shown page(QUrl::fromLocalFile(QDir().absoluteFilePath(file)));
        // Two passes rather than all combinations: the dark one also has contrast, less motion and
        // text twice as large.
        for (const bool dark : {false, true}) {
            views.surroundings.isDark = dark;
            views.surroundings.wantsContrast = dark;
            views.surroundings.wantsLessMotion = dark || isPictured;
            views.surroundings.textScale = dark ? 2 : 1;
            testing::settle(page.window);
            if (isPictured)
                EXPECT_TRUE(views::looksLike(page.window, qPrintable(name + (dark ? "-dark-large" : "-light"))));
        }
        // The next page, and the tests after this one, start from the plain look again.
        views.surroundings.isDark = false;
        views.surroundings.wantsContrast = false;
        views.surroundings.wantsLessMotion = false;
        views.surroundings.textScale = 1;
    }
    // Without this the test would pass if the iterator found no pages at all.
    EXPECT_GE(pages, 8);
}

TEST(Press, IsClickedByPointerKeyAndAssistiveTechnologyAlike)
{
    Shown page(R"(Row {
        property int clicks: 0
        Press { objectName: "press"; text: "Go"; onClicked: ++parent.clicks }
        Press { objectName: "off"; text: "Not now"; enabled: false; onClicked: ++parent.clicks }
    })");
    page.click(page.find("press"));
    EXPECT_EQ(page.get("clicks"), 1);
    EXPECT_FALSE(page.find("press").hasActiveFocus()); // a click shows no focus ring
    // The click left no focus behind, so the first Tab leads to the first button.
    page.press(Qt::Key_Tab);
    EXPECT_TRUE(page.find("press").hasActiveFocus());
    page.press(Qt::Key_Space);
    page.press(Qt::Key_Return);
    // One click, then Space and Return.
    EXPECT_EQ(page.get("clicks"), 3);
    page.click(page.find("off"));
    // The disabled button counts on the same property, so it would show here.
    EXPECT_EQ(page.get("clicks"), 3);

    QAccessibleInterface* const read = QAccessible::queryAccessibleInterface(&page.find("press"));
    ASSERT_TRUE(read && read->actionInterface());
    EXPECT_EQ(read->role(), QAccessible::Button);
    EXPECT_EQ(read->text(QAccessible::Name), "Go");
    // The way a screen reader presses a button, without pointer or key.
    read->actionInterface()->doAction(QAccessibleActionInterface::pressAction());
    EXPECT_EQ(page.get("clicks"), 4);
}

// Has 200 entries, more than the window can show, to see whether the buttons stay within reach.
constexpr const char* destructive = R"(Item {
    property int confirmed: 0
    property int cancelled: 0
    Confirmation {
        objectName: "sheet"
        title: "Remove build-server?"
        lists: [["These sessions end", Array.from({length: 200}, (_, index) => "Session " + index)]]
        confirm: "Remove"
        onConfirmed: ++parent.confirmed
        onCancelled: ++parent.cancelled
    }
})";

// Finds a button by what it says. Labels can have the same text, so it must also have a `clicked`
// signal, and it must be visible.
QQuickItem& pressNamed(const Shown& page, const QString& text)
{
    for (QQuickItem* const item : page.root->findChildren<QQuickItem*>())
        if (item->property("text") == text && item->metaObject()->indexOfSignal("clicked()") >= 0 && item->isVisible())
            return *item;
    throw std::runtime_error("there is no such button");
}

TEST(Confirmation, IsOnlyConfirmedByAClickThatWasMeant)
{
    Shown page(destructive);
    QQuickItem& confirm = pressNamed(page, "Remove");
    // In the window's coordinates, to compare it with the window's own area.
    const QRectF lies = confirm.mapRectToScene({0, 0, confirm.width(), confirm.height()});
    EXPECT_TRUE(QRectF({}, page.window.size()).contains(lies)) << "200 items push the buttons out";

    page.press(Qt::Key_Return);
    page.press(Qt::Key_Escape);
    // Both keys cancel, which is why the count is two: Return must not confirm where something is
    // lost.
    EXPECT_EQ(page.get("cancelled"), 2);

    page.click(confirm); // whoever clicked before having read
    EXPECT_EQ(page.get("confirmed"), 0);
    // The button turns itself on after a while; until then clicks on it count for nothing.
    ASSERT_TRUE(testing::waitUntil([&] { return confirm.isEnabled(); }));
    // Return still doesn't confirm, even now that the button is enabled.
    page.press(Qt::Key_Return);
    EXPECT_EQ(page.get("confirmed"), 0);
    // The second click stands for a double click, and the two confirm once.
    page.click(confirm);
    page.click(confirm);
    EXPECT_EQ(page.get("confirmed"), 1);

    confirm.setVisible(false); // shown again, it starts anew
    confirm.setVisible(true);
    // Disabled again, so the wait is for each showing and not once for the object.
    EXPECT_FALSE(confirm.isEnabled());
    ASSERT_TRUE(testing::waitUntil([&] { return confirm.isEnabled(); }));
    page.click(confirm);
    EXPECT_EQ(page.get("confirmed"), 2);
}

TEST(Confirmation, AnswersReturnWhereNothingIsLost)
{
    Shown page(R"(Item {
        property string answer
        Confirmation { weight: "safe"; title: "Leave?"; confirm: "Leave"; onConfirmed: parent.answer += "yes "; onCancelled: parent.answer += "no" }
    })");
    // With this weight Return confirms, and without waiting for the button first.
    page.press(Qt::Key_Return);
    page.press(Qt::Key_Escape);
    EXPECT_EQ(page.get("answer"), "yes no");
}

TEST(Menu, ChoosesByKeyOrPointerAndGivesTheFocusBack)
{
    Shown page(R"(Row {
        property string chosen
        Press { id: button; objectName: "button"; text: "More"; onClicked: menu.openAt(button) }
        Press { objectName: "next"; text: "Next" }
        Menu {
            id: menu
            objectName: "menu"
            MenuRow { text: "First"; onClicked: chosen = text }
            MenuRow { text: "Never"; enabled: false; onClicked: chosen = text }
            MenuRow { objectName: "last"; text: "Last"; onClicked: chosen = text }
        }
    })");
    QQuickItem& menu = page.find("menu");
    // Opens the menu by key alone, from the button that should get the focus back.
    page.press(Qt::Key_Tab);
    page.press(Qt::Key_Return);
    EXPECT_TRUE(menu.isVisible());
    page.press(Qt::Key_Down); // past what can't be chosen
    page.press(Qt::Key_Return);
    EXPECT_FALSE(menu.isVisible());
    EXPECT_EQ(page.get("chosen"), "Last");
    EXPECT_TRUE(page.find("button").hasActiveFocus());

    // The button has the focus again, so Return opens the menu a second time.
    page.press(Qt::Key_Return);
    page.press(Qt::Key_Up); // round
    // From the first row upwards leads to the last.
    EXPECT_TRUE(page.find("last").hasActiveFocus());
    page.press(Qt::Key_Escape);
    EXPECT_FALSE(menu.isVisible());
    EXPECT_TRUE(page.find("button").hasActiveFocus());

    page.click(page.find("button"));
    // The menu has to be there before the next click, which is meant to fall outside it.
    testing::settle(page.window);
    QTest::mouseClick(&page.window, Qt::LeftButton, {}, {500, 300}); // beside it
    EXPECT_FALSE(menu.isVisible());
}

TEST(TextMenu, CopiesWhatIsSelectedAndKeepsItSo)
{
    Shown page(R"(Column {
        Field { objectName: "one"; width: 200; text: "single" }
        MessageField { objectName: "many"; width: 200; text: "several" }
    })");
    // Both fields go through the same steps; Tab leads into the first and in the next round on to
    // the second.
    for (const char* const name : {"one", "many"}) {
        QQuickItem& field = page.find(name);
        const QVariant before = field.property("text");
        page.press(Qt::Key_Tab);
        page.press(Qt::Key_A, Qt::ControlModifier);
        // A right click into the selected text must not drop the selection.
        QTest::mouseClick(&page.window, Qt::RightButton, {}, field.mapToScene({20, 8}).toPoint());
        page.press(Qt::Key_Down);
        page.press(Qt::Key_Return); // cuts
        // Empty only if the whole selection outlived the opening of the menu.
        EXPECT_EQ(field.property("text"), "") << name;
        page.press(Qt::Key_Menu);   // and chooses the first that can be: paste
        page.press(Qt::Key_Return);
        // What was cut has come back, so the clipboard held all of it.
        EXPECT_EQ(field.property("text"), before) << name;
    }
}

TEST(Sheet, KeepsTheFocusUntilItCloses)
{
    Shown page(R"(Row {
        Press { objectName: "behind"; text: "Behind"; onClicked: sheet.open() }
        Sheet {
            id: sheet
            objectName: "sheet"
            Row {
                Press { objectName: "first"; text: "First" }
                Press { objectName: "last"; text: "Last" }
            }
        }
    })");
    page.press(Qt::Key_Tab);
    page.press(Qt::Key_Return);
    // Opening moves the focus into the sheet.
    EXPECT_TRUE(page.find("first").hasActiveFocus());
    page.press(Qt::Key_Tab);
    EXPECT_TRUE(page.find("last").hasActiveFocus());
    page.press(Qt::Key_Tab);
    // After the last button comes the first again, not the one behind the sheet.
    EXPECT_TRUE(page.find("first").hasActiveFocus());
    page.press(Qt::Key_Backtab, Qt::ShiftModifier);
    EXPECT_TRUE(page.find("last").hasActiveFocus());
    page.press(Qt::Key_Escape);
    EXPECT_FALSE(page.find("sheet").isVisible());
    // Closing gives the focus back to the button that opened it.
    EXPECT_TRUE(page.find("behind").hasActiveFocus());
}

TEST(SearchField, ClearsBeforeItCloses)
{
    Shown page(R"(Item {
        property string told
        SearchField { objectName: "field"; onSubmitted: shift => parent.told += shift ? "back " : "on "; onCancelled: parent.told += "closed" }
    })");
    page.press(Qt::Key_Tab);
    page.type("abc");
    page.press(Qt::Key_Return);
    // Shift is handed on with the signal, so the same key can go back instead of on.
    page.press(Qt::Key_Return, Qt::ShiftModifier);
    EXPECT_EQ(page.find("field").property("text"), "abc");
    page.press(Qt::Key_Escape);
    EXPECT_EQ(page.find("field").property("text"), "");
    // The first Escape has emptied the field without calling `onCancelled`; the second one does.
    EXPECT_EQ(page.get("told"), "on back ");
    page.press(Qt::Key_Escape);
    EXPECT_EQ(page.get("told"), "on back closed");
}

// A message field that takes files, in a parent that counts plain Return as sending. What the
// handler accepts doesn't reach the text.
struct MessageFieldTest : ::testing::Test {
    Shown page{R"(Item {
        property var files: []
        property int sent: 0
        MessageField {
            objectName: "field"
            width: 300
            height: implicitHeight
            takesFiles: true
            onFilesTaken: urls => parent.files = urls
            onPressed: event => {
                if (event.key === Qt.Key_Return && !event.modifiers) {
                    event.accepted = true
                    ++parent.sent
                }
            }
        }
    })"};
    // Comes after `page`, since it is looked up in it.
    QQuickItem& field = page.find("field");

    MessageFieldTest() { page.press(Qt::Key_Tab); }
    QString text() const { return field.property("text").toString(); }
    // The clipboard takes ownership of the content, so each call needs a new object and nobody
    // deletes it here.
    void copy(QMimeData* content) { QGuiApplication::clipboard()->setMimeData(content); }
};

TEST_F(MessageFieldTest, GrowsToSixLinesAndThenScrolls)
{
    // The empty field is one line high and serves as the measure for the rest.
    const double line = field.height();
    for (int lines = 2; lines <= 8; ++lines) {
        // With Shift, Return breaks the line instead of sending.
        page.press(Qt::Key_Return, Qt::ShiftModifier);
        page.type("x");
        testing::settle(page.window);
        // Grows from two to six lines; the seventh and eighth add nothing.
        EXPECT_EQ(field.height(), std::min(lines, 6) * line) << lines;
    }
    EXPECT_GT(field.property("contentY").toDouble(), 0); // the caret is in sight
    EXPECT_EQ(page.get("sent"), 0);
    page.press(Qt::Key_Return);
    EXPECT_EQ(page.get("sent"), 1);
    // Seven rounds of a break and a letter make 14 characters, and the Return that sent has added
    // none.
    EXPECT_EQ(text(), "\nx\nx\nx\nx\nx\nx\nx");

    page.press(Qt::Key_Z, Qt::ControlModifier);
    // How much one undo takes back is left open, just not nothing.
    EXPECT_LT(text().size(), 14);
    QMetaObject::invokeMethod(&field, "replace", Q_ARG(QVariant, "anew"));
    page.press(Qt::Key_Z, Qt::ControlModifier);
    // Text that the program put in place can't be undone, so what was typed before doesn't come
    // back.
    EXPECT_EQ(text(), "anew");
}

TEST_F(MessageFieldTest, HandsOverFilesButTakesTextThatCameWithAPicture)
{
    auto* files = new QMimeData;
    // Files go to `onFilesTaken` and leave the text alone.
    files->setUrls({QUrl("file:///tmp/one"), QUrl("file:///tmp/two")});
    copy(files);
    page.press(Qt::Key_V, Qt::ControlModifier);
    EXPECT_EQ(page.get("files").toList().size(), 2);
    EXPECT_EQ(text(), "");

    auto* words = new QMimeData;
    words->setText("words");
    // Some programs copy a picture along with their text; the text must win.
    words->setImageData(QImage(4, 4, QImage::Format_RGB32));
    copy(words);
    page.press(Qt::Key_V, Qt::ControlModifier);
    EXPECT_EQ(text(), "words");

    field.setProperty("takesFiles", false);
    // A new object, as the clipboard owns the one before.
    files = new QMimeData;
    files->setUrls({QUrl("file:///tmp/one")});
    copy(files);
    page.press(Qt::Key_V, Qt::ControlModifier);
    EXPECT_TRUE(text().contains("/tmp/one")); // nobody takes them, so the text that came along
}

TEST_F(MessageFieldTest, TakesWhatIsDroppedWhereItFalls)
{
    // Sends what a window gets during a drag: enter, move, drop. The answer tells whether the move
    // was accepted, which decides how the pointer looks.
    const auto drop = [&](const QMimeData& content, QPointF place) {
        const QPoint at = field.mapToScene(place).toPoint();
        QDragEnterEvent enters(at, Qt::CopyAction, &content, Qt::LeftButton, {});
        QCoreApplication::sendEvent(&page.window, &enters);
        QDragMoveEvent moves(at, Qt::CopyAction, &content, Qt::LeftButton, {});
        QCoreApplication::sendEvent(&page.window, &moves);
        QDropEvent falls(at, Qt::CopyAction, &content, Qt::LeftButton, {});
        QCoreApplication::sendEvent(&page.window, &falls);
        return moves.isAccepted();
    };
    page.type("ends");
    QMimeData words;
    words.setText("it ");
    // The caret stands after the typed word, but the text goes in where it falls, at the very
    // start.
    EXPECT_TRUE(drop(words, {0, 8}));
    EXPECT_EQ(text(), "it ends");
    page.press(Qt::Key_Z, Qt::ControlModifier);
    // One undo takes the whole drop back and leaves what was typed.
    EXPECT_EQ(text(), "ends");

    QMimeData files;
    files.setUrls({QUrl("file:///tmp/one")});
    EXPECT_TRUE(drop(files, {0, 8}));
    EXPECT_EQ(page.get("files").toList().size(), 1);
    field.setProperty("takesFiles", false);
    // Dropped all the same after the refusal, to see that the text stays as it is.
    EXPECT_FALSE(drop(files, {0, 8})); // and the pointer shows it
    EXPECT_EQ(text(), "ends");
}

TEST(KeyRecorder, HearsKeysBeforeAnyoneElse)
{
    Shown page(R"(FocusScope {
        property string heard
        property int closed: 0
        focus: true
        Keys.onPressed: event => { if (event.key === Qt.Key_W) ++closed }
        KeyRecorder { objectName: "recorder"; command: "Search"; onStarted: listening = true; onCaught: stroke => { parent.heard = stroke.caps.join(" "); listening = false } }
    })");
    // The click starts it, and the handler above sets `listening`.
    page.click(page.find("recorder"));
    page.press(Qt::Key_W, Qt::ControlModifier);
    EXPECT_EQ(page.get("heard"), "Ctrl W");
    // The scope closes something on W; the count shows that the key didn't get that far.
    EXPECT_EQ(page.get("closed"), 0);
    page.press(Qt::Key_W, Qt::ControlModifier);
    // Once a stroke is caught, listening is over and the same keys reach the scope again.
    EXPECT_EQ(page.get("closed"), 1);

    page.click(page.find("recorder"));
    page.find("recorder").setVisible(false); // it ends with the field
    page.press(Qt::Key_W, Qt::ControlModifier);
    // Hiding it while it listens must free the keys too, or they would be swallowed unseen.
    EXPECT_EQ(page.get("closed"), 2);
}

TEST(Question, IsAnsweredByKeyClickOrOwnWords)
{
    Shown page(R"(FocusScope {
        focus: true
        property string answer
        Question {
            objectName: "question"
            focus: true
            width: 400; question: "Which?"; atOnce: true; other: "Something else"
            options: [["One"], ["Two", "with more"]]
            onChosen: index => parent.answer += index
            onWritten: text => parent.answer += text
        }
    })");
    // Numbers on the keyboard count from one, so this chooses index 1.
    page.press(Qt::Key_2);
    page.press(Qt::Key_3); // there are but two
    page.press(Qt::Key_Tab);
    page.press(Qt::Key_Return);
    page.press(Qt::Key_Tab);
    page.press(Qt::Key_Tab);
    // Within the field a digit is text and doesn't choose the first option.
    page.type("1 more");
    page.press(Qt::Key_Return);
    // Put together from index 1 by its number, index 0 by Return, and the written words "1 more".
    EXPECT_EQ(page.get("answer"), "101 more");
}

TEST(Notice, HasItsButtonsAlsoWhenItIsShownLater)
{
    Shown page(R"(Item {
        Notice { objectName: "notice"; width: 260; visible: false; text: "Nobody answers"; Press { objectName: "way"; text: "Try again" } }
    })");
    // The button was put inside while the notice was hidden, and it must show up along with it.
    page.find("notice").setVisible(true);
    // Takes the parents into account, so it would be false if the notice or anything between were
    // still hidden.
    EXPECT_TRUE(page.find("way").isVisible());
}

TEST(KeyFilter, SeesChordsFirstAndKnowsWhatHasTheFocus)
{
    Shown page(R"(Item {
        property string seen
        KeyFilter { press: (stroke, focus) => { parent.seen += stroke.caps.join("+") + " " + focus + ";"; return stroke.key !== "a" } }
        Field { objectName: "field" }
    })");
    // Nothing has the focus yet, so the second argument is empty.
    page.press(Qt::Key_N, Qt::ControlModifier);
    page.press(Qt::Key_Tab);
    // Neither Tab nor plain letters turn up in `seen`: the filter isn't asked about them.
    page.type("word");
    page.press(Qt::Key_A, Qt::ControlModifier); // not taken, so the field selects all
    page.press(Qt::Key_F11);
    page.type("x");
    EXPECT_EQ(page.get("seen"), "Ctrl+N ;Ctrl+A text;F11 text;");
    // The typed letter has replaced the whole word, which shows that the refused Ctrl+A still
    // reached the field.
    EXPECT_EQ(page.find("field").property("text"), "x");
}

TEST(HoldPress, ActsOnceWhenItWasHeldLongEnough)
{
    Shown page(R"(Item {
        property int performed: 0
        property int asked: 0
        HoldPress { objectName: "hold"; action: "merge into main"; onPerformed: ++parent.performed; onAsked: ++parent.asked }
    })");
    QQuickItem& hold = page.find("hold");
    const auto held = [&] { return hold.property("held").toDouble(); };
    // In the window's coordinates, which are the item's too, as it lies in the corner.
    const QPoint middle(100, 20);
    QTest::mousePress(&page.window, Qt::LeftButton, {}, middle);
    ASSERT_TRUE(testing::waitUntil([&] { return held() > 0.5; }));
    QTest::mouseRelease(&page.window, Qt::LeftButton, {}, middle);
    // Let go too early, it runs back to zero and performs nothing.
    ASSERT_TRUE(testing::waitUntil([&] { return held() == 0; }));
    EXPECT_EQ(page.get("performed"), 0);

    QTest::mousePress(&page.window, Qt::LeftButton, {}, middle);
    ASSERT_TRUE(testing::waitUntil([&] { return held() > 0.2; }));
    hold.setEnabled(false); // a hold doesn't outlive that
    ASSERT_TRUE(testing::waitUntil([&] { return held() == 0; }));
    // Enabled again while the pointer is still down; that must not resume the hold.
    hold.setEnabled(true);
    QTest::mouseRelease(&page.window, Qt::LeftButton, {}, middle);

    page.press(Qt::Key_Tab);
    page.press(Qt::Key_Return);
    // A key can't be held in the same way, so Return asks instead of performing.
    EXPECT_EQ(page.get("asked"), 1);
    QTest::mousePress(&page.window, Qt::LeftButton, {}, middle);
    ASSERT_TRUE(testing::waitUntil([&] { return page.get("performed") == 1; }));
    QTest::mouseRelease(&page.window, Qt::LeftButton, {}, middle);
    page.click(hold);
    // A short click after a completed hold adds nothing.
    EXPECT_EQ(page.get("performed"), 1);
}

// Frames that a window draws until a while has passed.
int framesWithin(QQuickWindow& window, std::chrono::milliseconds time)
{
    int frames = 0;
    const auto count = QObject::connect(&window, &QQuickWindow::frameSwapped, [&] { ++frames; });
    // Runs the event loop meanwhile, so the window is free to draw.
    QTest::qWait(time.count());
    // The connection refers to a local count, so it must end before this returns.
    QObject::disconnect(count);
    return frames;
}

TEST(Beat, DrawsNothingWhereNothingMovesOrNobodyLooks)
{
    Shown page(R"(Flickable {
        width: 600
        height: 400
        contentHeight: 4000
        clip: true
        property bool works: false
        Column {
            Repeater { model: 50; AgentStatus { required property int index; size: 24; doing: index % 2 ? "idle" : "waiting" } }
            Repeater { model: 12; AgentStatus { objectName: "moves"; y: 0; size: 24; doing: parent.parent.parent.works ? "working" : "idle" } }
        }
    })");
    QTest::qWait(300); // what began with the window
    // Idle and waiting signs stand still, so the window has no reason to draw.
    EXPECT_EQ(framesWithin(page.window, std::chrono::milliseconds(500)), 0);

    page.root->setProperty("works", true);
    testing::settle(page.window);
    // Lets the frames pass that the change itself causes, so that only lasting motion is counted.
    QTest::qWait(100);
    EXPECT_EQ(framesWithin(page.window, std::chrono::milliseconds(500)), 0) << "they are scrolled away";
    // Fifty signs of size 24 take up 1200, so this brings the working ones to the top of the view.
    page.root->setProperty("contentY", 1200);
    int frames = 0;
    QObject::connect(&page.window, &QQuickWindow::frameSwapped, [&] { ++frames; });
    // More than a repaint or two after scrolling: they really move.
    EXPECT_TRUE(testing::waitUntil([&] { return frames > 4; }));

    testing::views().surroundings.wantsLessMotion = true;
    testing::settle(page.window);
    QTest::qWait(100);
    // The signs are in sight and still working, but the wish for less motion holds them still.
    EXPECT_EQ(framesWithin(page.window, std::chrono::milliseconds(300)), 0);
    testing::views().surroundings.wantsLessMotion = false;
}

TEST(Theme, ChangesUnderThePersonsHandsWithoutTakingAnythingAway)
{
    Shown page(R"(Column { Field { objectName: "field"; placeholder: "Name" } Label { objectName: "label"; text: "Words" } })");
    page.press(Qt::Key_Tab);
    page.type("half a na");
    // Measured before the change, so the growth can be told without knowing the font.
    const double before = page.find("label").height();
    auto& surroundings = testing::views().surroundings;
    surroundings.isDark = true;
    surroundings.textScale = 2;
    testing::settle(page.window);
    EXPECT_EQ(page.find("label").property("color").value<QColor>(), QColor(0xF4F5F0));
    // A little less than double, as font heights are rounded.
    EXPECT_GT(page.find("label").height(), 1.8 * before);
    // Typed on without a new Tab or click: focus, caret and text have to outlast the change.
    page.type("me");
    EXPECT_EQ(page.find("field").property("text"), "half a name");
    surroundings.isDark = false;
    surroundings.textScale = 1;
}

// With the phone's eyes.
TEST(PairingCard, CanBeScannedInEitherScheme)
{
    const QString link = "https://korvo.example/pair#harbor-copper-lantern-and-what-else-belongs-to-it";
    Shown page("Rectangle { property alias text: card.text; width: 400; height: 300; color: Theme.canvas; PairingCard { id: card; anchors.centerIn: parent } }");
    page.root->setProperty("text", link);
    for (const bool dark : {false, true}) {
        testing::views().surroundings.isDark = dark;
        testing::settle(page.window);
        // The process number keeps runs at the same time from writing over each other's picture.
        const QString picture = QDir::temp().filePath(QString("korvo-code-%1.png").arg(QCoreApplication::applicationPid()));
        // Takes the whole window, so the code is read with the card and canvas around it.
        ASSERT_TRUE(page.window.grabWindow().save(picture));
        QProcess scanner;
        scanner.start("zbarimg", {"--quiet", "--raw", picture});
        // Needs `zbarimg` on the machine; if it can't be started, the test fails here.
        ASSERT_TRUE(scanner.waitForFinished());
        // The scanner ends its output with a line break.
        EXPECT_EQ(QString::fromUtf8(scanner.readAllStandardOutput()).trimmed(), link);
        QFile::remove(picture);
    }
    testing::views().surroundings.isDark = false;

    // More bytes than the largest QR code holds, so encoding gives no squares.
    Shown endless("PairingCard { text: 'x'.repeat(5000) }");
    EXPECT_FALSE(endless.root->isVisible()); // no white card that leads nowhere
}

TEST(LiquidStage, EndsWhereItWasSentHoweverOftenItTurns)
{
    Shown page(R"(LiquidStage {
        width: 600; height: 400
        capsule: box; sphere: ball
        Rectangle { id: box; x: 200; y: 340; width: 200; height: 36 }
        Rectangle { id: ball; x: 200; y: 40; width: 200; height: 200 }
    })");
    // Turns the stage to and fro with pauses of 0 to 49 milliseconds, so that it is caught at
    // different points of its way. The last turn is an odd one, which asks for text.
    for (int turn = 0; turn < 20; ++turn) {
        page.root->setProperty("voice", turn % 2 == 0);
        QTest::qWait(turn * 7 % 50);
    }
    ASSERT_TRUE(testing::waitUntil([&] { return page.get("phase") == "text"; }));
    // Exactly zero: it has to arrive and not just come near.
    EXPECT_EQ(page.get("progress"), 0.0);
    testing::settle(page.window);
    QTest::qWait(100);
    // Once there it must stop drawing, however many turns were begun.
    EXPECT_EQ(framesWithin(page.window, std::chrono::milliseconds(300)), 0);
}

} // namespace
} // namespace korvo
