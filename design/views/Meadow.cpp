/*
 * Paints a band of grass from the back row to the front, so that nearer tufts cover further ones.
 * No tuft is stored: numbers drawn from its column, row and the seed decide whether it grows,
 * where, how high and in which green. Age, time, voice and pointer then shape it, and a change of
 * a property asks for a repaint.
 */
#include "design/views/Meadow.h"

#include "design/Palette.h"

#include <QtGui/QPainter>
#include <QtGui/QPainterPath>

#include <algorithm>
#include <cmath>

namespace korvo::views {
namespace {

// The same grass in every frame: what grows at a place follows from the place.
double chance(int column, int row, int which, int seed)
{
    // Unsigned numbers wrap around by rule, also for column -1. `which` gives one place several
    // different numbers, each from 0 to just below 1.
    std::uint32_t wild = static_cast<std::uint32_t>(column) * 374761393u + static_cast<std::uint32_t>(row) * 668265263u +
                         static_cast<std::uint32_t>(which) * 974634821u + static_cast<std::uint32_t>(seed) * 362437u;
    wild = (wild ^ (wild >> 13)) * 1274126177u;
    return (wild ^ (wild >> 16)) / 4294967296.0;
}

// The brand mark's, with a narrow foot.
QPainterPath blade(QPointF foot, double wide, double high, double lean)
{
    // `up` counts upwards from the foot, while the painter's y grows downwards.
    const auto at = [&](double across, double up) { return QPointF(foot.x() + across, foot.y() - up); };
    QPainterPath path(at(-wide * 0.2, 0));
    path.cubicTo(at(-wide * 0.75, high * 0.4), at(lean * 0.45 - wide * 0.4, high * 0.8), at(lean, high));
    path.cubicTo(at(lean * 0.6 + wide * 0.4, high * 0.7), at(wide * 0.75 + lean * 0.1, high * 0.35), at(wide * 0.2, 0));
    path.closeSubpath();
    return path;
}

QColor green(double shade)
{
    // Callers may go past both ends: 6.6 becomes 6 and -0.6 becomes 0.
    return QColor(palette::field[std::clamp(static_cast<int>(std::lround(shade)), 0, 6)]);
}

void drawFlower(QPainter& painter, QPointF foot, QPointF bend, QPointF head, double size, QColor stalk)
{
    QPainterPath path(foot);
    path.quadTo(bend, head);
    painter.strokePath(path, QPen(stalk, 1));
    painter.setPen(Qt::NoPen);
    painter.setBrush(QColor(palette::poppy.solid.light));
    // 1.2566 is a fifth of a full turn; the first petal points straight up.
    for (int petal = 0; petal < 5; ++petal)
        painter.drawEllipse(head + QPointF(std::sin(petal * 1.2566), -std::cos(petal * 1.2566)) * size, size * 0.78, size * 0.78);
    painter.setBrush(green(0));
    painter.drawEllipse(head, size * 0.5, size * 0.5);
}

} // namespace

Meadow::Meadow(QQuickItem* parent) : QQuickPaintedItem(parent)
{
    setAntialiasing(true);
    connect(this, &Meadow::changed, this, [this] { update(); });
}

void Meadow::paint(QPainter* painter)
{
    painter->setRenderHint(QPainter::Antialiasing);
    // Tufts are shifted and lean, so columns beyond both edges are walked too: 160 wide with tiles
    // of 16 gives -1 to 11, where 0 to 9 would fill it.
    const int rows = std::ceil(height() / tile_), columns = std::ceil(width() / tile_) + 2;
    QLinearGradient ground(0, height() * 0.35, 0, height()); // holds the tufts together
    QColor soil = green(dark_ ? 1 : 5);
    soil.setAlphaF(0);
    ground.setColorAt(0, soil);
    soil.setAlphaF(0.45 * std::min(1.0, age_ / 2));
    ground.setColorAt(1, soil);
    painter->fillRect(QRectF(0, 0, width(), height()), ground);

    for (int row = 0; row < rows; ++row) {
        const double near = double(row + 1) / rows; // 1: in front
        for (int column = -1; column < columns; ++column) {
            const auto some = [&](int which) { return chance(column, row, which, seed_); };
            // With a fill of 0.78 and a curve of 1.8 the bound is 0.975 in the front row, but only
            // about 0.28 at half depth.
            if (some(0) > fill_ * 1.25 * std::pow(near, curve_))
                continue;
            const QPointF foot((column + some(1)) * tile_, (row + 1 + 0.5 * some(2)) * tile_);
            // Back rows start up to 0.7 later, chance adds up to 0.5 and growing takes 0.8, which
            // makes 2 at most.
            const double grown = std::clamp((age_ - 0.7 * (1 - near) - 0.5 * some(3)) / 0.8, 0.0, 1.0);
            const double rise = grown * grown * (3 - 2 * grown);
            if (rise < 0.15)
                continue;
            // A bell around the finger, measured one tile above the foot, so that it meets the
            // leaves.
            const double push = parting_ > 0 ? parting_ * std::exp(-std::pow((foot.x() - finger_.x()) / 44, 2) -
                                                                   std::pow((foot.y() - tile_ - finger_.y()) / 60, 2))
                                             : 0;
            const double high = tile_ * (0.9 + 1.25 * near) * (0.7 + 0.6 * some(4)) * rise * (1 - 0.35 * push);
            // The phase shifts with place, so waves wander through the grass; the push bends tufts
            // away from the finger to either side.
            const double wind = std::sin(seconds_ * 1.4 + foot.x() * 0.018 + row * 0.6) * (1.5 + 26 * level_) * near +
                                (foot.x() < finger_.x() ? -1 : 1) * push * 20;
            // The index climbs towards the front when dark, up to 3.8, and otherwise falls to 1.6,
            // before chance shifts it.
            const double tone = (dark_ ? near * 4.4 - 0.6 : 6.2 - near * 4.6) + 1.2 * (some(5) - 0.5);
            const double wide = tile_ * (0.16 + 0.13 * near);

            struct Leaf {
                int side;
                double share;
                double lighter;
            };
            // The full leaf comes last, over the two shorter ones at its sides.
            for (const auto [side, share, lighter] : {Leaf{-1, 0.72, 1}, Leaf{1, 0.66, -0.4}, Leaf{0, 1, 0}})
                painter->fillPath(blade(foot + QPointF(side * wide * 0.5, 0), wide, high * share, side * high * 0.42 + wind * share),
                                  green(tone + lighter * 0.8));
            if (some(6) < 0.045 && near > 0.35)
                drawFlower(*painter, foot - QPointF(0, high * 0.4), foot - QPointF(0, high),
                           foot + QPointF(wind * 1.2, -high * 1.25), tile_ * 0.17 * (0.6 + 0.6 * near) * rise, green(dark_ ? 3 : 2));
        }
    }
}

} // namespace korvo::views
