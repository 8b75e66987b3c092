#pragma once

#include <QtCore/QPointer>
#include <QtQuick/QQuickItem>

namespace korvo::content {

// One turn of the wheel belongs to whoever it began with. What slides under the pointer meanwhile must not catch it, and what
// comes to its end must not pass it on.
//
//     void wheelEvent(QWheelEvent* event) { event->setAccepted(WheelTurn::of(*window()).take(*this, canScroll)); … }
class WheelTurn : public QObject {
    Q_OBJECT

public:
    static WheelTurn& of(QQuickWindow& window); // from then on it knows where a turn begins
    bool take(QQuickItem& item, bool canBegin);

private:
    explicit WheelTurn(QObject* window) : QObject(window) { window->installEventFilter(this); }
    bool eventFilter(QObject* window, QEvent* event) override;

    QPointer<QQuickItem> owner_;
    quint64 last_ = 0;
    bool isNew_ = true;
};

} // namespace korvo::content
