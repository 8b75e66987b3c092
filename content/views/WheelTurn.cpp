/*
 * Gives a turn of the wheel to one item: an event filter on the window marks the first event after
 * a pause, and the first item that asks after it becomes the owner or leaves the turn without one.
 */
#include "content/views/WheelTurn.h"

#include <QtGui/QWheelEvent>
#include <QtQuick/QQuickWindow>

namespace korvo::content {
namespace {

constexpr quint64 pause = 250; // milliseconds without the wheel: the next turn is another one

} // namespace

WheelTurn& WheelTurn::of(QQuickWindow& window)
{
    auto* turn = window.findChild<WheelTurn*>({}, Qt::FindDirectChildrenOnly);
    return turn ? *turn : *new WheelTurn(&window);
}

bool WheelTurn::take(QQuickItem& item, bool canBegin)
{
    // The mark is spent even when the item can't begin, so an item asked later can't catch the
    // turn.
    if (std::exchange(isNew_, false) && canBegin)
        owner_ = &item;
    return owner_ == &item;
}

bool WheelTurn::eventFilter(QObject*, QEvent* event)
{
    if (event->type() == QEvent::Wheel) {
        const quint64 now = static_cast<QWheelEvent*>(event)->timestamp();
        // Counted from the latest event, not from the first: after one at 1000, 1250 still belongs
        // to the turn and 1251 begins another.
        isNew_ = now > last_ + pause;
        if (isNew_)
            owner_ = nullptr;
        last_ = now;
    }
    return false;
}

} // namespace korvo::content
