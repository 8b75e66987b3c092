/*
 * Checks texts the way QML sees them: by evaluating expressions on the registered singleton, and
 * by calling a method of a ShownTexts made from a text of the test's own.
 */
#include "design/shown/ShownTexts.h"
#include "design/shown/testing/ViewTest.h"

#include <QtQml/QQmlComponent>
#include <gtest/gtest.h>

namespace korvo {
namespace {

// If the expression doesn't compile, the errors are returned as the answer, so that the failed
// comparison prints them.
QString evaluate(const char* expression)
{
    QQmlComponent component(&testing::views().engine());
    component.setData(QByteArray("import QtQml; import Korvo.Models; QtObject { property string said: ") + expression + '}',
                      {});
    const std::unique_ptr<QObject> object(component.create());
    return object ? object->property("said").toString() : component.errorString();
}

TEST(ShownTexts, SaysThemByName)
{
    EXPECT_EQ(evaluate("Texts.unknownPane"), "Unknown pane ID");
    EXPECT_EQ(evaluate("Texts.specifyTabOrIndex('--tab', '--index')"), "Specify --tab <UUID> or --index <N>");
}

TEST(ShownTexts, CountsForThem)
{
    static constexpr PluralForm forms[] = {{"one", "%lld day on %@"}};
    static constexpr Text texts[] = {{"days", "g.1", "d@", {"%lld days on %@", forms}}};
    views::ShownTexts shown({texts});
    // The object is on the stack. Without this, newQObject would leave it to the engine, which
    // could delete it.
    QQmlEngine::setObjectOwnership(&shown, QQmlEngine::CppOwnership);
    const QJSValue object = testing::views().engine().newQObject(&shown);
    EXPECT_EQ(object.property("days").callWithInstance(object, {1, "a boat"}).toString(), "1 day on a boat");
    // A value that looks like a placeholder must come out as it went in.
    EXPECT_EQ(object.property("days").callWithInstance(object, {2, "%@"}).toString(), "2 days on %@");
}

} // namespace
} // namespace korvo
