/*
 * Draws a disc with an agent's sign on it, at any size. The sign is a path in a square of 24
 * parts, the disc lies in one of 48, and paint scales one into the other. A changed property asks
 * for a repaint, and look is made from the same properties that paint draws with.
 */
#include "design/views/AgentSign.h"

#include <QtGui/QPainter>
#include <QtGui/QPainterPath>

namespace korvo::views {
namespace {

// In a square of 24 parts.
QPainterPath signOf(const QString& agent)
{
    QPainterPath path;
    // Joins the points in turn. The first lineTo goes to where the path already is and adds no
    // length.
    const auto line = [&](std::initializer_list<QPointF> points) {
        path.moveTo(*points.begin());
        for (const QPointF& point : points)
            path.lineTo(point);
    };
    if (agent == "claude") {
        line({{12, 4}, {12, 20}});
        line({{4, 12}, {20, 12}});
        line({{6.3, 6.3}, {17.7, 17.7}});
        line({{17.7, 6.3}, {6.3, 17.7}});
    } else if (agent == "codex") {
        line({{8, 7}, {4, 12}, {8, 17}});
        line({{16, 7}, {20, 12}, {16, 17}});
    } else if (agent == "opencode") {
        path.addRoundedRect(5, 5, 14, 14, 3.5, 3.5);
        line({{9, 12}, {15, 12}});
    } else if (agent == "antigravity") {
        line({{5.5, 18.5}, {12, 4.5}, {18.5, 18.5}});
        line({{8.5, 14.5}, {15.5, 14.5}});
    } else {
        // A ring around the middle, 12, 12, for any name not listed above.
        path.addEllipse(7.5, 7.5, 9, 9);
    }
    return path;
}

} // namespace

AgentSign::AgentSign(QQuickItem* parent) : Sign(parent)
{
    connect(this, &AgentSign::changed, this, &QQuickItem::update);
}

QByteArray AgentSign::look() const { return lookOf("agent", agent_, fill_, edge_, color_, disc_); }

void AgentSign::paint(QPainter& painter) const
{
    const double unit = width() / 48;
    painter.scale(unit, unit);
    // In parts, but at least one pixel wide: at a width of 12 pixels a part is 0.25 pixels, so the
    // line gets 4 parts instead of 2.2.
    const double line = edge_.alpha() ? std::max(1 / unit, 2.2) : 0;
    painter.setPen(line > 0 ? QPen(edge_, line) : QPen(Qt::NoPen));
    painter.setBrush(fill_);
    painter.drawEllipse(QPointF(24, 24), disc_, disc_);

    const double scale = disc_ / 25;
    // Keeps the sign's middle on the disc's: with a radius of 21 the scale is 0.84 and the offset
    // 13.92, and 13.92 + 12 * 0.84 = 24.
    painter.translate(24 - 12 * scale, 24 - 12 * scale);
    painter.scale(scale, scale);
    // Otherwise the disc's brush would also fill the open lines of the sign.
    painter.setBrush(Qt::NoBrush);
    painter.setPen(QPen(color_, 2.4, Qt::SolidLine, Qt::RoundCap, Qt::RoundJoin));
    painter.drawPath(signOf(agent_));
}

} // namespace korvo::views
