/*
 * Turns a step's page into a map of plain values that QML can read by name. The ending is spread
 * over three keys of the map itself, and of each field the label, the value and `isCode` are
 * passed on, but not the key.
 */
#include "content/views/ContentShapes.h"

namespace korvo::views {

QVariantMap Shape<content::StepPage>::toQml(const content::StepPage& page)
{
    const auto text = [](const std::string& value) { return QString::fromStdString(value); };
    QVariantList fields;
    for (const auto& field : page.fields)
        fields.push_back(QVariantMap{{"label", text(field.label)}, {"value", text(field.value)}, {"isCode", field.isCode}});
    // A page without an ending gets an empty text and two false flags, so QML finds the same keys
    // on every page.
    const auto ending = page.ending.value_or(content::StepPage::Ending());
    return {{"title", text(page.title)},
            {"command", text(page.command)},
            {"target", text(page.target)},
            {"output", text(page.output)},
            {"words", text(page.words)},
            {"diff", text(page.diff)},
            {"added", static_cast<int>(page.added)},
            {"removed", static_cast<int>(page.removed)},
            {"hasFailed", page.hasFailed},
            {"ending", text(ending.text)},
            {"endsBadly", ending.hasFailed},
            {"isRunning", ending.isRunning},
            {"duration", text(page.duration)},
            {"fields", fields},
            {"isEmpty", page.isEmpty()}};
}

} // namespace korvo::views
