/*
 * Draws three blades from fixed curves and adds a sign for some states. `paint` maps the blades'
 * square into the item, picks a height and an outline for each, fills or strokes it, and then puts
 * a tick, a dot or a fallen tip on top. `look` names every property that this reads, so two tufts
 * share a picture only if all of them agree.
 */
#include "design/views/Tuft.h"

#include <QtGui/QPainter>
#include <QtGui/QPainterPath>

#include <array>
#include <cmath>
#include <numbers>

namespace korvo::views {
namespace {

constexpr double ground = 55; // where the blades stand, in a square of 50 parts from 7, 6

// Points between which curves lead: a blade goes up one side to its tip and down the other.
struct Blade {
    QPointF foot;
    std::array<QPointF, 3> up;
    std::array<QPointF, 2> tip;
    std::array<QPointF, 3> down;
    std::array<QPointF, 2> back;
};
constexpr Blade blades[] = {
    {{15.6, 55}, {{{16, 46.4}, {14.2, 38}, {8.4, 29.6}}}, {{{7.4, 28}, {9.2, 28.6}}}, {{{20.6, 32.8}, {26, 42.8}, {26.6, 55}}}, {{{21.1, 56.2}, {15.6, 55}}}},
    {{28.2, 55}, {{{28, 40.8}, {29.4, 24.4}, {33.2, 9.6}}}, {{{34.3, 6.4}, {35.5, 9.6}}}, {{{39.4, 23.6}, {39.6, 40.8}, {37.6, 55}}}, {{{32.9, 56.2}, {28.2, 55}}}},
    {{39.2, 55}, {{{40.4, 44}, {45, 33.4}, {54.8, 25.2}}}, {{{56.6, 24}, {55.6, 25.8}}}, {{{50.6, 34}, {48.6, 44.6}, {48.4, 55}}}, {{{43.8, 56.2}, {39.2, 55}}}},
};
// The middle blade with the same foot but cut off at a height of about 31; `fallen` is the piece
// that hangs from the cut.
constexpr Blade broken = {{28.2, 55}, {{{28.1, 46}, {28.6, 38}, {29.6, 31.2}}}, {{{33.2, 31.5}, {36.8, 31.8}}}, {{{37.9, 40}, {38.4, 47}, {37.6, 55}}}, {{{32.9, 56.2}, {28.2, 55}}}};
constexpr Blade fallen = {{29.8, 31.2}, {{{32.4, 26.4}, {36, 22.2}, {41.4, 19.4}}}, {{{43.6, 18.6}, {42.4, 20.4}}}, {{{39.6, 24.4}, {38, 28.2}, {36.8, 32.2}}}, {{{33.3, 31.7}, {29.8, 31.2}}}};

QPainterPath outline(const Blade& blade, double growth)
{
    // Only heights above the ground shrink, so the feet stay put: at a growth of 0.5 a point at
    // 9.6 comes to 55 - 45.4 * 0.5 = 32.3.
    const auto grown = [&](QPointF point) { return QPointF(point.x(), ground - (ground - point.y()) * growth); };
    QPainterPath path(grown(blade.foot));
    path.cubicTo(grown(blade.up[0]), grown(blade.up[1]), grown(blade.up[2]));
    path.quadTo(grown(blade.tip[0]), grown(blade.tip[1]));
    path.cubicTo(grown(blade.down[0]), grown(blade.down[1]), grown(blade.down[2]));
    path.quadTo(grown(blade.back[0]), grown(blade.back[1]));
    path.closeSubpath();
    return path;
}

} // namespace

Tuft::Tuft(QQuickItem* parent) : Sign(parent)
{
    setImplicitSize(24, 24);
    connect(this, &Tuft::changed, this, &QQuickItem::update);
}

QByteArray Tuft::look() const { return lookOf("tuft", shows_, phase_, color_, waiting_, failed_); }

void Tuft::paint(QPainter& painter) const
{
    // The shorter side decides, so the mark keeps its shape in an item that isn't square.
    const double unit = std::min(width(), height()) / 50;
    // Later steps apply to the points first: they are moved by -7, -6 to start at zero, then
    // scaled, then centred.
    painter.translate(width() / 2 - 25 * unit, height() / 2 - 25 * unit);
    painter.scale(unit, unit);
    painter.translate(-7, -6);
    for (int place = 0; place < 3; ++place) {
        const bool isBroken = shows_ == "failed" && place == 1;
        // Runs between 0.5 and 1, with each blade a third of a wave behind the one to its left. At
        // phase 0 the heights are 1, 0.625 and 0.625; at a third the middle one is full.
        const double growth =
            shows_ == "working" ? 0.75 + 0.25 * std::cos(2 * std::numbers::pi * (phase_ - place / 3.0)) : 1;
        const QPainterPath blade = outline(isBroken ? broken : blades[place], growth);
        // Hollow blades tell this state even without colour.
        if (shows_ == "offline")
            painter.strokePath(blade, QPen(color_, 3, Qt::SolidLine, Qt::RoundCap, Qt::RoundJoin));
        else
            painter.fillPath(blade, color_);
    }
    if (shows_ == "done") {
        painter.setPen(QPen(color_, 2.8, Qt::SolidLine, Qt::RoundCap, Qt::RoundJoin));
        // The array lives until the end of this statement, which is long enough for the call.
        painter.drawPolyline(std::array{QPointF(45, 13), QPointF(48, 16), QPointF(54, 9)}.data(), 3);
    } else if (shows_ == "failed") {
        painter.fillPath(outline(fallen, 1), failed_);
    } else if (shows_ == "waiting") {
        painter.setPen(Qt::NoPen);
        painter.setBrush(waiting_);
        painter.drawEllipse(QPointF(50, 12), 5.5, 5.5);
    }
}

} // namespace korvo::views
