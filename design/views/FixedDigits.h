#pragma once

#include "design/views/Stamp.h"

#include <QtGui/QFont>

namespace korvo::views {

// Words whose digits are all equally wide, so that nothing moves while they count. `Digits` gives it the theme's type.
class FixedDigits : public Sign {
    Q_OBJECT
    QML_ELEMENT
    Q_PROPERTY(QString text MEMBER text_ NOTIFY changed)
    Q_PROPERTY(QFont font MEMBER font_ NOTIFY changed)
    Q_PROPERTY(QColor color MEMBER color_ NOTIFY changed)

public:
    explicit FixedDigits(QQuickItem* parent = nullptr);

Q_SIGNALS:
    void changed();

private:
    QByteArray look() const override { return lookOf("digits", text_, font_.toString(), color_); }
    void paint(QPainter& painter) const override;

    QString text_;
    QFont font_;
    QColor color_ = Qt::black;
};

} // namespace korvo::views
