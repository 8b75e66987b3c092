#pragma once

#include <QtCore/QObject>
#include <QtCore/QVariant>
#include <QtQml/qqmlregistration.h>

namespace korvo::views {

// Takes every key press of the whole app while it is active, before menus, text fields and Tab see it (KeyStroke.h has its
// parts). It ends with its owner.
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
