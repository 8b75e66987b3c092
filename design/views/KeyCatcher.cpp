/*
 * While active, filters the events of the whole application and sends key presses on as strokes. A
 * press that gives a stroke is swallowed; one that gives none goes its usual way.
 */
#include "design/views/KeyCatcher.h"

#include "design/views/KeyStroke.h"

#include <QtGui/QGuiApplication>
#include <QtGui/QKeyEvent>
#include <QtGui/QWindow>

namespace korvo::views {

void KeyCatcher::setActive(bool active)
{
    if (isActive_ == active)
        return;
    isActive_ = active;
    if (active)
        qApp->installEventFilter(this);
    else
        qApp->removeEventFilter(this);
    Q_EMIT activeChanged();
}

bool KeyCatcher::eventFilter(QObject* target, QEvent* event)
{
    if (event->type() == QEvent::ShortcutOverride) { // so that it comes as a key press
        event->accept();
        return true;
    }
    // A press reaches the window before its items, so taking it there keeps it from them.
    if (event->type() != QEvent::KeyPress || !qobject_cast<QWindow*>(target))
        return false;
    const QVariantMap stroke = strokeOf(static_cast<const QKeyEvent&>(*event));
    if (stroke.isEmpty())
        return false;
    Q_EMIT caught(stroke);
    return true;
}

} // namespace korvo::views
