#pragma once

#include <QtCore/QObject>
#include <QtCore/QVariant>
#include <QtQml/qqmlregistration.h>

namespace korvo::views {

// Takes every key press of the whole app while it is active, before menus, text fields and Tab see it, and tells it as
//
//     { key: "k", control: true, alt: false, shift: false, super: false, caps: ["Ctrl", "K"] }
//
// where `key` is a letter or one of return, esc, delete, fwddelete, tab, space, up, down, left, right, home, end, pageup and
// pagedown. It ends with its owner.
class KeyCatcher : public QObject {
    Q_OBJECT
    QML_ELEMENT
    Q_PROPERTY(bool active READ isActive WRITE setActive NOTIFY activeChanged)

public:
    using QObject::QObject;

    bool isActive() const { return isActive_; }
    void setActive(bool active);

Q_SIGNALS:
    void activeChanged();
    void caught(const QVariantMap& stroke);

private:
    bool eventFilter(QObject* target, QEvent* event) override;

    bool isActive_ = false;
};

} // namespace korvo::views
