/*
 * Paints a blob on its way between a flat box and a sphere. The dots, the reveal and the picture
 * all come from the same shape, worked out anew from the properties at each call, so they agree
 * with one another. Painting rounds the outline and lays shadow, ground, light and edge on top of
 * each other, in that order.
 */
#include "design/views/Liquid.h"

#include <QtGui/QPainter>
#include <QtGui/QPainterPath>

#include <algorithm>

namespace korvo::views {
namespace {

Body bodyOf(QRectF box)
{
    return {{box.center().x(), box.center().y()}, box.width(), box.height()};
}

QPointF middle(const Place& one, const Place& other)
{
    return {(one.x + other.x) / 2, (one.y + other.y) / 2};
}

// Each ring runs through the middles between neighbouring points and bends towards the points
// themselves, which leaves no corners: (0, 0), (10, 0) and (10, 10) give a piece from (5, 0) to
// (10, 5). A ring must not be empty, as its first and last points are read.
QPainterPath curved(const std::vector<std::vector<Place>>& rings)
{
    QPainterPath path;
    for (const auto& ring : rings) {
        path.moveTo(middle(ring.back(), ring.front()));
        for (std::size_t index = 0; index < ring.size(); ++index)
            path.quadTo(QPointF(ring[index].x, ring[index].y), middle(ring[index], ring[(index + 1) % ring.size()]));
        path.closeSubpath();
    }
    return path;
}

QColor faint(QColor color, double part)
{
    color.setAlphaF(color.alphaF() * part);
    return color;
}

} // namespace

Liquid::Liquid(QQuickItem* parent) : QQuickPaintedItem(parent)
{
    setAntialiasing(true);
    connect(this, &Liquid::changed, this, [this] { update(); });
}

LiquidShape Liquid::shape() const
{
    // An empty box at a side means that there is no such body.
    const auto side = [](QRectF box) { return box.isEmpty() ? std::nullopt : std::optional(bodyOf(box)); };
    return liquidAt({bodyOf(capsule_), bodyOf(sphere_), side(leading_), side(trailing_)}, progress_, rising_);
}

QRectF Liquid::dots() const
{
    const LiquidShape now = shape();
    const Place at = now.bodies.front().middle;
    return {at.x - now.dots / 2, at.y - now.dots / 2, now.dots, now.dots};
}

double Liquid::reveal() const { return shape().reveal; }

void Liquid::paint(QPainter* painter)
{
    const LiquidShape now = shape();
    const QPainterPath path = curved(outlineOf(now, width(), height(), 4));
    const Body& lead = now.bodies.front();
    const double high = std::max(lead.height, 40.0), wide = std::max(lead.width, high);
    // Full from a progress of 0.4 on; the clamp holds it while the progress swings past its ends.
    const double depth = std::clamp(2.5 * progress_, 0.0, 1.0); // the flat box gains a body

    painter->setRenderHint(QPainter::Antialiasing);
    // Five faint strokes, 25 down to 5 wide, overlap most near the outline, so the shadow fades
    // outwards.
    if (casts_)
        for (int layer = 5; layer > 0; --layer)
            painter->strokePath(path.translated(0, 5), QPen(QColor(0, 0, 0, 4), layer * 5, Qt::SolidLine, Qt::RoundCap, Qt::RoundJoin));
    QLinearGradient ground(0, lead.middle.y - high / 2, 0, lead.middle.y + high / 2);
    ground.setColorAt(0, above_);
    ground.setColorAt(1, below_);
    painter->fillPath(path, ground);
    QRadialGradient light(QPointF(lead.middle.x - 0.22 * lead.width, lead.middle.y - 0.3 * high), 0.85 * wide);
    light.setColorAt(0, faint(shine_, depth));
    light.setColorAt(0.45, faint(shine_, 0));
    light.setColorAt(0.5, faint(shade_, 0));
    light.setColorAt(1, faint(shade_, depth));
    painter->fillPath(path, light);
    painter->strokePath(path, QPen(edge_, 1));
}

} // namespace korvo::views
