/*
 * Draws request cards in a real window and presses their buttons as a person would. Each test
 * turns JSON into RequestContent and then into the map that QML gets, shows it through the page
 * below, and reads the answers back from the window's "decided" string. Pictures cover the looks;
 * the clicks cover when a press counts: the end of the request has to have been on screen, and the
 * button has to have stood still under the pointer.
 */
#include "app/requests/views/ShownRequests.h"
#include "design/shown/testing/Picture.h"
#include "design/shown/testing/ViewTest.h"

#include <QtQml/QQmlComponent>
#include <QtQml/QQmlProperty>
#include <QtTest/QTest>
#include <fmt/format.h>
#include <gtest/gtest.h>

namespace korvo::views {
namespace {

// One card for each entry of "asked", an approval or a question by its isApproval. Answers pile up
// in "decided" as a sign and the card's index: "+0" is the first card allowed, "-1" the second
// denied, so a press that counted twice would show as "+0+0".
constexpr const char* page = R"(
    import QtQuick
    import Korvo.App.Requests
    import Korvo.Design
    import Korvo.Models
    Window {
        id: window
        property var asked: []
        property string decided
        width: 620; height: 640; visible: true
        color: Theme.canvas
        Scrolling {
            anchors.fill: parent
            objectName: "scrolling"
            contentHeight: cards.height + 32
            Column {
                id: cards
                x: 16; y: 16; width: parent.width - 32
                spacing: 10
                Repeater {
                    model: window.asked
                    Loader {
                        id: card
                        required property var modelData
                        required property int index
                        width: cards.width
                        sourceComponent: modelData.isApproval ? approval : question
                        Component {
                            id: approval
                            ApprovalRequest {
                                objectName: "card"
                                asks: card.modelData
                                subject: JSON.stringify(asks)
                                onAllowed: window.decided += "+" + card.index
                                onDenied: window.decided += "-" + card.index
                            }
                        }
                        Component {
                            id: question
                            QuestionRequest {
                                asks: card.modelData
                                agent: "Claude Code"
                                subject: JSON.stringify(asks)
                                onChosen: option => window.decided += "=" + option
                            }
                        }
                    }
                }
            }
        }
    })";

class Requests : public ::testing::Test {
protected:
    // The host's consent is always given here, so a disabled Allow comes from the card itself.
    // Only the detail and the risk differ between calls.
    static QVariantMap approval(std::string detail, CommandRisk risk = CommandRisk::Normal)
    {
        return Shape<RequestContent>::toQml(RequestContent::read({.kind = ProviderRecordKind::Approval,
                                                                  .name = "Bash",
                                                                  .text = "Run the reconnect tests?",
                                                                  .detail = std::move(detail),
                                                                  .canApprove = true,
                                                                  .reviewReason = "The race only shows with a real relay.",
                                                                  .risk = risk,
                                                                  .riskReason = "Deletes files.",
                                                                  .riskAction = "remove"}));
    }

    void show(QVariantList asked)
    {
        QQmlComponent component(&testing::views().engine());
        component.setData(page, {});
        ASSERT_TRUE(component.isReady()) << component.errorString().toStdString();
        // The requests are set as an initial property, so the cards exist from the start and not
        // after a change of the model. The caller owns the created window, which outlives the
        // component.
        window.reset(qobject_cast<QQuickWindow*>(component.createWithInitialProperties({{"asked", asked}})));
        ASSERT_TRUE(window) << component.errorString().toStdString();
        testing::settle(*window);
    }

    // The one with these words, as it's drawn.
    QQuickItem* press(const QString& words, int place = 0)
    {
        QList<QQuickItem*> found, left{window->contentItem()};
        while (!left.empty()) {
            QQuickItem* const item = left.takeFirst();
            // Words alone would also match plain labels, so an item counts as a button only if it
            // has the properties "look" and "takesReturn" too. The words need only be the start of
            // its text.
            if (item->isVisible() && item->property("look").isValid() && item->property("text").toString().startsWith(words) &&
                item->property("takesReturn").isValid())
                found.append(item);
            // Children go ahead of what is left, so items are found in the order of the tree:
            // place 1 for "Deny" is the button of the second card. A place beyond the last gives
            // null.
            left = item->childItems() + left;
        }
        return found.value(place);
    }

    void click(const QString& words, int place = 0)
    {
        QQuickItem* const item = press(words, place);
        ASSERT_TRUE(item) << words.toStdString();
        // Presses the middle of the item, in window coordinates, so whatever lies there gets the
        // click, as with a real pointer.
        QTest::mouseClick(window.get(), Qt::LeftButton, {}, item->mapToScene({item->width() / 2, item->height() / 2}).toPoint());
        QCoreApplication::processEvents();
    }

    void untilSteady(const QString& words, int place = 0)
    {
        EXPECT_TRUE(testing::waitUntil([&] {
            // The button is looked up again on each try, since a changed model may have replaced
            // it. It's ready once one of its direct children has "stands" set.
            for (const QQuickItem* part : press(words, place)->childItems())
                if (part->property("stands").toBool())
                    return true;
            // Asks for another frame, so that what depends on drawing goes on while the test
            // waits.
            window->requestUpdate();
            return false;
        }));
    }

    std::string decided() const { return window->property("decided").toString().toStdString(); }

    std::unique_ptr<QQuickWindow> window;
};

TEST_F(Requests, CanBeAllowedOnceTheirEndWasOnScreen)
{
    // 302 lines in the end: "echo begin", 300 numbered ones and the "rm" as the very last, which
    // nobody sees without scrolling. The doubled backslash leaves "\n" for the JSON parser to turn
    // into a line break.
    std::string lines = "echo begin";
    for (int line = 0; line < 300; ++line)
        lines += fmt::format("\\necho {}", line);
    show({approval(R"({"command":")" + lines + R"(\nrm -rf ~","args":"<b>rm</b> \u202E","timeout":600000})")});
    EXPECT_TRUE(looksLike(*window, "long"));
    EXPECT_FALSE(press("Allow")->isEnabled());
    // Unfolding alone isn't enough: the end is now laid out, but still below the window.
    click("Show all");
    testing::settle(*window);
    EXPECT_FALSE(press("Allow")->isEnabled()) << "its end is far below";
    auto* const scrolling = window->findChild<QQuickItem*>("scrolling");
    // The furthest that the page scrolls, which brings the last card's end into view.
    scrolling->setProperty("contentY", scrolling->property("contentHeight").toReal() - scrolling->height());
    testing::settle(*window);
    EXPECT_TRUE(press("Allow")->isEnabled());
    click("Allow");
    // Allow is enabled already, yet this click is dropped. Only after the wait does the same click
    // count, and "+0" shows that it counted once.
    EXPECT_EQ(decided(), "") << "it has only just come under the pointer";
    untilSteady("Allow");
    click("Allow");
    EXPECT_EQ(decided(), "+0");
}

TEST_F(Requests, AreWholeAlsoWhenTheyCameOutOfSight)
{
    show({});
    auto* const scrolling = window->findChild<QQuickItem*>("scrolling");
    // The card is created while its surroundings are hidden, so it can't note at that time that
    // its end is on screen. It has to catch up when shown, or a short command could never be
    // allowed.
    scrolling->setVisible(false);
    window->setProperty("asked", QVariantList{approval(R"({"command":"ctest"})")});
    testing::settle(*window);
    scrolling->setVisible(true);
    testing::settle(*window);
    EXPECT_TRUE(press("Allow")->isEnabled());
}

TEST_F(Requests, TakeOnlyPressesThatWereMeantForThem)
{
    show({approval(R"({"command":"ctest"})"), approval(R"({"command":"rm -rf build"})", CommandRisk::Destructive)});
    EXPECT_TRUE(looksLike(*window, "approvals"));
    // Waits first, so that the dropped click below is due to the exchange of requests and not to a
    // freshly opened window.
    untilSteady("Allow");
    // Two other requests take the same places, as when one is withdrawn just before the person
    // clicks.
    window->setProperty("asked", QVariantList{approval(R"({"command":"ls"})"), approval(R"({"command":"pwd"})")});
    testing::settle(*window);
    click("Allow");
    EXPECT_EQ(decided(), "") << "another request stands there now";
    untilSteady("Deny", 1);
    click("Deny", 1);
    EXPECT_EQ(decided(), "-1");
}

TEST_F(Requests, AskQuestions)
{
    const auto question = [](std::string form) {
        return Shape<RequestContent>::toQml(RequestContent::read({.kind = ProviderRecordKind::Question, .detail = std::move(form)}));
    };
    // One form for each kind of answer: a single choice, several choices, and a secret without
    // options.
    show({question(R"({"questions":[{"question":"How should the old sessions get their new names?","options":[{"label":"Copy into a new table, then swap","description":"Takes 2 minutes"},{"label":"Rename in place"}]}]})"),
          question(R"({"questions":[{"question":"Which systems?","multiSelect":true,"options":[{"label":"Debian 12"},{"label":"Arch"}]}]})"),
          question(R"({"questions":[{"question":"The token?","isSecret":true}]})")});
    EXPECT_TRUE(looksLike(*window, "questions"));
}

} // namespace
} // namespace korvo::views
