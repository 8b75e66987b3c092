/*
 * Checks that plain C++ objects work in real QML, where bindings read their members, call their
 * methods and follow their changes. Each test makes a small component and hands it the object from
 * views::show as page. It then changes members and calls Changes::deliver, after which the
 * bindings must have their new values.
 */
#include "design/shown/testing/ViewTest.h"

#include <QtQml/QQmlComponent>
#include <gtest/gtest.h>

namespace korvo {
namespace {

struct Line {
    std::string id, text;

    using Shown = Members<&Line::id, &Line::text>;
};

// Has an operator= of its own, so that a write from QML is tried on a type derived from Property.
struct Kept : Property<bool> {
    void operator=(bool value) { static_cast<Property<bool>&>(*this) = value; }
};

class Page {
public:
    Kept isOpen;
    Property<std::string> title;
    Property<std::vector<std::shared_ptr<const Line>>> lines;
    int count() const { return static_cast<int>(lines().size()); }
    std::string twice(std::string word) const { return word + word; }
    // The text is also the row's id, so texts added to one page have to differ, as x and y do.
    void add(std::string text) { lines.edit([&](auto& all) { all.push_back(std::make_shared<const Line>(text, text)); }); }

    using Shown = Members<&Page::isOpen, &Page::title, &Page::lines, &Page::count, &Page::twice, &Page::add>;
};

TEST(Shown, GivesAPlainObjectToAView)
{
    Page page;
    page.title = "One";
    QQmlEngine& engine = testing::views().engine();
    QQmlComponent component(&engine);
    component.setData(R"(
        import QtQuick
        Item {
            required property var page
            property string said: page.title + " " + page.count + " " + page.twice("a")
            property string shown: [...Array(list.count).keys()].map(at => list.itemAt(at).row.text).join()
            function add() { page.title = "Two"; page.add("x"); page.isOpen = !page.isOpen }
            Repeater { id: list; model: page.lines; Item { required property var row } }
        })", {});
    // Without a parent it belongs to the test, which deletes it while page still exists.
    auto* const shown = views::show(page, nullptr);
    const std::unique_ptr<QObject> item(component.createWithInitialProperties({{"page", QVariant::fromValue<QObject*>(shown)}}));
    ASSERT_TRUE(item) << component.errorString().toStdString();
    EXPECT_EQ(item->property("said").toString(), "One 0 aa");

    // Writes a property, calls an action and turns isOpen from false to true, from within QML.
    QMetaObject::invokeMethod(item.get(), "add");
    Changes::deliver();
    EXPECT_EQ(page.title(), "Two");
    EXPECT_TRUE(page.isOpen());
    EXPECT_EQ(item->property("said").toString(), "Two 1 aa");
    // This time the change comes from C++. count() reads lines, so a new row changes count too.
    page.add("y");
    Changes::deliver();
    EXPECT_EQ(item->property("said").toString(), "Two 2 aa");
    delete shown;
}

TEST(Shown, TellsAllWhoReadAMemberThoughOneOfThemReadsItAgainFirst)
{
    Page page;
    QQmlComponent component(&testing::views().engine());
    component.setData(R"(
        import QtQuick
        Item {
            required property var page
            property string both: page.isOpen + page.title
            property string one: page.title
        })", {});
    auto* const shown = views::show(page, nullptr);
    const std::unique_ptr<QObject> item(component.createWithInitialProperties({{"page", QVariant::fromValue<QObject*>(shown)}}));
    ASSERT_TRUE(item) << component.errorString().toStdString();
    // Two changes before one delivery: the binding "both" reads title anew because of isOpen,
    // while title's own change may still be waiting. "one" must hear of it all the same.
    page.isOpen = true;
    page.title = "Two";
    Changes::deliver();
    EXPECT_EQ(item->property("both").toString(), "trueTwo");
    EXPECT_EQ(item->property("one").toString(), "Two");
    delete shown;
}

} // namespace
} // namespace korvo
