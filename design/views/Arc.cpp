/*
 * Draws an arc over an optional full circle, and repaints when a property changes.
 */
#include "design/views/Arc.h"

#include <QtGui/QPainter>

namespace korvo::views {

Arc::Arc(QQuickItem* parent) : Sign(parent)
{
    setImplicitSize(16, 16);
    connect(this, &Arc::changed, this, &QQuickItem::update);
}

QByteArray Arc::look() const { return lookOf("arc", start_, sweep_, thickness_, color_, track_); }

void Arc::paint(QPainter& painter) const
{
    // A pen draws half its width to each side, so the circle shrinks by that much to stay inside
    // the item.
    const double inset = thickness_ / 2;
    const QRectF circle = QRectF(0, 0, width(), height()).adjusted(inset, inset, -inset, -inset);
    if (track_.alpha()) {
        painter.setPen(QPen(track_, thickness_));
        painter.drawEllipse(circle);
    }
    // With round caps, even an empty arc could leave a dot.
    if (sweep_ <= 0)
        return;
    painter.setPen(QPen(color_, thickness_, Qt::SolidLine, Qt::RoundCap));
    // Qt counts sixteenths of a degree, anticlockwise from three o'clock. So a start of 0 becomes
    // 1440, the top, and a sweep of 90 becomes -1440, clockwise.
    painter.drawArc(circle, qRound((90 - start_) * 16), qRound(-std::min(sweep_, 360.0) * 16));
}

} // namespace korvo::views
