/*
 * Hangs itself as an event filter on the window it lies in and offers key presses to a script
 * function before the window handles them. The function gets the stroke and the kind of the
 * focused item, and its answer decides whether the press stops here.
 */
#include "design/views/KeyFilter.h"

#include "design/views/KeyStroke.h"

#include <QtGui/QKeyEvent>
#include <QtQml/QQmlEngine>
#include <QtQuick/QQuickWindow>

namespace korvo::views {
namespace {

QString kindOf(const QQuickItem* focus)
{
    if (!focus)
        return {};
    if (focus->property("isTerminal").toBool())
        return "terminal";
    return focus->inherits("QQuickTextEdit") || focus->inherits("QQuickTextInput") ? "text" : "";
}

} // namespace

void KeyFilter::itemChange(ItemChange change, const ItemChangeData& data)
{
    QQuickItem::itemChange(change, data);
    if (change != ItemSceneChange)
        return;
    // Leaves the old window before it enters the new one; outside a scene there is no window to
    // filter.
    if (filtered_)
        filtered_->removeEventFilter(this);
    filtered_ = data.window;
    if (filtered_)
        filtered_->installEventFilter(this);
}

bool KeyFilter::eventFilter(QObject*, QEvent* event)
{
    if (event->type() != QEvent::KeyPress || !press_.isCallable())
        return false;
    const auto& press = static_cast<const QKeyEvent&>(*event);
    const bool isChord = press.modifiers() & (Qt::ControlModifier | Qt::AltModifier | Qt::MetaModifier);
    // Shift alone makes no chord: Shift+A is typing, while Shift+F5 and Ctrl+A are offered.
    if (!isChord && (press.key() < Qt::Key_F1 || press.key() > Qt::Key_F12))
        return false; // plain typing
    const QVariantMap stroke = strokeOf(press);
    QQmlEngine* const engine = qmlEngine(this);
    if (stroke.isEmpty() || !engine)
        return false;
    return press_.call({engine->toScriptValue(stroke), kindOf(filtered_->activeFocusItem())}).toBool();
}

} // namespace korvo::views
