/*
 * Turns a key event into a map for scripts: a name to compare, four modifier flags and the caps to
 * show. The name comes from the table, from the range F1 to F12 or, if neither has it, from the
 * character. An empty map means that the press has no name, and the filters then let it pass.
 */
#include "design/views/KeyStroke.h"

#include <QtCore/QStringList>
#include <QtGui/QKeyEvent>

namespace korvo::views {
namespace {

// Several Qt keys may share a name: Shift+Tab comes as Backtab and is still called "tab", with
// Shift told by its flag.
struct Key {
    int key;
    const char* name;
    const char* cap;
};
constexpr Key named[] = {
    {Qt::Key_Return, "return", "Return"},  {Qt::Key_Enter, "return", "Return"},
    {Qt::Key_Escape, "esc", "Esc"},        {Qt::Key_Backspace, "delete", "Backspace"},
    {Qt::Key_Delete, "fwddelete", "Del"},  {Qt::Key_Tab, "tab", "Tab"},
    {Qt::Key_Backtab, "tab", "Tab"},       {Qt::Key_Space, "space", "Space"},
    {Qt::Key_Up, "up", "↑"},               {Qt::Key_Down, "down", "↓"},
    {Qt::Key_Left, "left", "←"},           {Qt::Key_Right, "right", "→"},
    {Qt::Key_Home, "home", "Home"},        {Qt::Key_End, "end", "End"},
    {Qt::Key_PageUp, "pageup", "Page ↑"}, {Qt::Key_PageDown, "pagedown", "Page ↓"},
};

// Control makes another character of a letter, so the letter comes from the key.
QString letterOf(const QKeyEvent& event)
{
    // In this range Qt's key code is the character itself, so Ctrl+K still gives "k". Qt's special
    // keys lie above it; for those the event's text counts, if it starts with something printable.
    if (event.key() > Qt::Key_Space && event.key() < 0x10000)
        return QString(QChar(event.key())).toLower();
    const QString text = event.text();
    return !text.isEmpty() && text.front().isPrint() ? text : QString();
}

} // namespace

QVariantMap strokeOf(const QKeyEvent& press)
{
    QString key, cap;
    for (const Key& known : named)
        if (known.key == press.key())
            key = known.name, cap = known.cap;
    // Qt numbers these keys in a row: Key_F5 is Key_F1 + 4, which gives "F5".
    if (press.key() >= Qt::Key_F1 && press.key() <= Qt::Key_F12)
        key = cap = QString("F%1").arg(press.key() - Qt::Key_F1 + 1);
    if (key.isEmpty())
        key = letterOf(press), cap = key.toUpper();
    if (key.isEmpty())
        return {};

    const auto has = [&](Qt::KeyboardModifier modifier) { return press.modifiers().testFlag(modifier); };
    QStringList caps;
    for (const auto& [modifier, name] : {std::pair(Qt::ControlModifier, "Ctrl"), std::pair(Qt::AltModifier, "Alt"),
                                         std::pair(Qt::ShiftModifier, "Shift"), std::pair(Qt::MetaModifier, "Super")})
        if (has(modifier))
            caps.append(name);
    caps.append(cap);
    return {{"key", key.toLower()},
            {"control", has(Qt::ControlModifier)},
            {"alt", has(Qt::AltModifier)},
            {"shift", has(Qt::ShiftModifier)},
            {"super", has(Qt::MetaModifier)},
            {"caps", caps}};
}

} // namespace korvo::views
