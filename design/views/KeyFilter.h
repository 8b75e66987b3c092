#pragma once

#include <QtQml/QJSValue>
#include <QtQuick/QQuickItem>

namespace korvo::views {

// Sees every key press of its window first, and says what has the focus: "text", "terminal" (an item that has a property
// `isTerminal`) or nothing of that kind. What `press` answers with true goes no further:
//
//     KeyFilter { press: (stroke, focus) => Commands.press(stroke.key, stroke.control, stroke.alt, stroke.shift, stroke.super, focus) }
class KeyFilter : public QQuickItem {
    Q_OBJECT
    QML_ELEMENT
    Q_PROPERTY(QJSValue press READ press WRITE setPress NOTIFY pressChanged)

public:
    using QQuickItem::QQuickItem;

    QJSValue press() const { return press_; }
    void setPress(const QJSValue& press)
    {
        press_ = press;
        Q_EMIT pressChanged();
    }

Q_SIGNALS:
    void pressChanged();

private:
    void itemChange(ItemChange change, const ItemChangeData& data) override;
    bool eventFilter(QObject* target, QEvent* event) override;

    QJSValue press_;
    QPointer<QQuickWindow> filtered_;
};

} // namespace korvo::views
