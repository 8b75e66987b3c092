/*
 * Draws a pointed corner with a rounded tip, centred in its item. The flanks are one open line,
 * used for both fill and stroke; `Sign` does the rest.
 */
#include "design/views/Tip.h"

#include <QtGui/QPainter>
#include <QtGui/QPainterPath>

namespace korvo::views {

Tip::Tip(QQuickItem* parent) : Sign(parent)
{
    setImplicitSize(20, 10);
    connect(this, &Tip::changed, this, &QQuickItem::update);
}

void Tip::paint(QPainter& painter) const
{
    const double middle = width() / 2, foot = height() - 0.75;
    QPainterPath line(QPointF(middle - 9, foot));
    line.lineTo(middle - 1.4, 1.7);
    line.quadTo(middle, 0.5, middle + 1.4, 1.7);
    line.lineTo(middle + 9, foot);
    QPainterPath ground = line;
    // The fill goes on to the lower border without a stroke, so the foot has no line.
    ground.lineTo(middle + 9, height());
    ground.lineTo(middle - 9, height());
    ground.closeSubpath();
    painter.fillPath(ground, color_);
    painter.strokePath(line, QPen(edge_, 0.5));
}

} // namespace korvo::views
