#pragma once

#include "design/views/Stamp.h"

namespace korvo::views {

// The corner with which a popover points at its button. It covers a piece of the popover's edge.
class Tip : public Sign {
    Q_OBJECT
    QML_ELEMENT
    Q_PROPERTY(QColor color MEMBER color_ NOTIFY changed)
    Q_PROPERTY(QColor edge MEMBER edge_ NOTIFY changed)

public:
    explicit Tip(QQuickItem* parent = nullptr);

Q_SIGNALS:
    void changed();

private:
    QByteArray look() const override { return lookOf("tip", color_, edge_); }
    void paint(QPainter& painter) const override;

    QColor color_ = Qt::white;
    QColor edge_ = Qt::black;
};

} // namespace korvo::views
