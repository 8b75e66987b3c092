#pragma once

#include "design/views/Stamp.h"

namespace korvo::views {

// Part of a circle, clockwise from `start` (0 is the top), and the whole of it behind: how much is left, how far something
// has come, or that it goes on. To turn it, change `start`: a turned item would be torn by the software renderer.
class Arc : public Sign {
    Q_OBJECT
    QML_ELEMENT
    Q_PROPERTY(qreal start MEMBER start_ NOTIFY changed) // degrees, as is the next
    Q_PROPERTY(qreal sweep MEMBER sweep_ NOTIFY changed)
    Q_PROPERTY(qreal thickness MEMBER thickness_ NOTIFY changed)
    Q_PROPERTY(QColor color MEMBER color_ NOTIFY changed)
    Q_PROPERTY(QColor track MEMBER track_ NOTIFY changed)

public:
    explicit Arc(QQuickItem* parent = nullptr);

Q_SIGNALS:
    void changed();

private:
    QByteArray look() const override;
    void paint(QPainter& painter) const override;

    qreal start_ = 0;
    qreal sweep_ = 360;
    qreal thickness_ = 1.5;
    QColor color_ = Qt::black;
    QColor track_ = Qt::transparent;
};

} // namespace korvo::views
