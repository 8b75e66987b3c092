/*
 * Paints the orb as a grid of rounded dots on whole device pixels. Each dot starts with the look
 * its mood gives it; then the ripple, a held press, the pointer and the reveal change its light,
 * size and place. What is left of it picks a picture by size and colour, drawn once and stamped
 * from then on.
 */
#include "design/views/Orb.h"

#include <QtGui/QPainter>
#include <QtQuick/QQuickWindow>

#include <cmath>

namespace korvo::views {
namespace {

// One dot of each level and size in pixels: stamping them is ten times as quick as filling as many paths.
class DotSheet {
public:
    // The reference stays good while the sheet grows, as a std::map doesn't move its entries.
    // `side` must be above 0, or the image stays null.
    const QImage& dot(int side, QRgb color)
    {
        QImage& image = dots_[{side, color}];
        if (image.isNull()) {
            image = QImage(side, side, QImage::Format_ARGB32_Premultiplied);
            image.fill(Qt::transparent);
            QPainter painter(&image);
            painter.setRenderHint(QPainter::Antialiasing);
            painter.setPen(Qt::NoPen);
            painter.setBrush(QColor(color));
            painter.drawRoundedRect(QRectF(0, 0, side, side), 0.22 * side, 0.22 * side);
        }
        return image;
    }

private:
    std::map<std::pair<int, QRgb>, QImage> dots_;
};

} // namespace

Orb::Orb(QQuickItem* parent) : QQuickPaintedItem(parent)
{
    connect(this, &Orb::changed, this, [this] { update(); });
}

OrbMoment Orb::moment() const
{
    const auto named = [](const QString& name) { return valueNamed<OrbMood>(name.toStdString()).value_or(OrbMood::Idle); };
    return {.time = seconds_,
            .mood = named(mood_),
            .before = named(before_),
            .blend = blend_,
            .voice = voice_ < 0 ? std::nullopt : std::optional(voice_),
            .isHovered = hovered_};
}

void Orb::paint(QPainter* painter)
{
    // One sheet for each painting thread, shared by its orbs, so it needs no lock.
    static thread_local DotSheet sheet;
    const double pixels = window()->effectiveDevicePixelRatio();
    const int count = count_ > 0 ? count_ : orbDotsFor(std::min(width(), height()));
    // 96 wide at a ratio of 2 with 21 dots gives cells of 9 and, at 0.8, dots of 7; the first
    // starts at 1 + 1 = 2.
    const int cell = std::max(2, static_cast<int>(pixels * std::min(width(), height()) / count));
    const int dot = std::max(1, qRound((strong_ ? 0.74 : 0.8) * cell));
    const auto start = [&](double length) { return int((length * pixels - cell * count) / 2) + (cell - dot) / 2; };
    const int left = start(width()), top = start(height());
    const auto colors = orbColors(dark_, strong_);
    const OrbMoment now = moment();

    painter->resetTransform(); // whole device pixels from here on
    for (const OrbDot& place : orbDots(count)) {
        OrbLook look = lookOf(place, now);
        // Negative inside the ring and positive outside it; the ring runs outwards and has faded
        // to nothing when `ripple_` is 1.
        const double wave = std::hypot(place.across - origin_.x(), place.down - origin_.y()) - 2.6 * ripple_;
        look.light += 0.9 * (1 - ripple_) * std::exp(-std::pow(wave / 0.16, 2));
        if (held_ > 0 && place.sweep)
            look.light = *place.sweep <= held_ ? 1 : 0.2;
        const double across = place.across - finger_.x(), down = place.down - finger_.y(), away = std::hypot(across, down);
        const double push = parting_ > 0 ? parting_ * std::exp(-std::pow(away / 0.34, 2)) : 0;
        // Dots appear from the middle outwards: at a reveal of 0.5, one at radius 0.4 has 0.6 of
        // its size and one at radius 1 has none.
        look.size *= (1 - 0.5 * push) * std::clamp(2 * reveal_ - place.radius, 0.0, 1.0);
        const int side = qRound(dot * look.size);
        if (side <= 0)
            continue;
        // Dividing by the distance leaves only the direction; the floor of 0.2 avoids a division
        // by zero right under the finger.
        const double moved = push * cell * 0.9 / std::max(away, 0.2);
        const QPoint at(left + place.column * cell + (dot - side) / 2 + qRound(across * moved),
                        top + place.row * cell + (dot - side) / 2 + qRound(down * moved));
        painter->drawImage(at, sheet.dot(side, colors[orbLevel(look.light)]));
    }
}

} // namespace korvo::views
