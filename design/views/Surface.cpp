/*
 * Draws a rounded ground with edge, ring and shadow from a small painted sample. `Shape` turns the
 * properties into device pixels and finds how much of the border differs from place to place.
 * `updatePaintNode` paints a sample just large enough for that, shares it through `stamp`, and
 * lays it out in nine fields, of which the corners keep their size and the others are stretched.
 * Surfaces that differ only in size can therefore share one texture. A flat rectangle with nothing
 * around it needs no picture.
 */
#include "design/views/Surface.h"

#include "design/views/Stamp.h"

#include <QtGui/QPainter>
#include <QtGui/QPainterPath>
#include <QtQuick/QQuickWindow>
#include <QtQuick/QSGRectangleNode>

#include <algorithm>
#include <cmath>

namespace korvo::views {
namespace {

// In the item's measures; multiplied by the pixel ratio where it is used.
constexpr double ringWidth = 2;

// Layers of a shadow, each a little wider and all of them very faint: together they are soft.
struct Shadow {
    int layers;
    double step;   // by which each is wider
    double within; // the first one starts inside the ground
    double fall;   // downwards
    double light;  // opacity of the nearest layer, in light and dark
    double dark;
    // If set, the layers get fainter outwards, down to one part in `layers` for the last.
    bool fades;

    // How far the widest layer goes beyond the lower border, where the fall adds to it: 5 * 2 - 0
    // + 4 = 14 for a lift of 1, and 14 * 2 - 6 + 10 = 32 for a lift of 2.
    double reach() const { return std::max(0.0, (layers - 1) * step - within) + fall; }
};
// The lift is the index, so a further lift needs a further entry here and a wider clamp at both
// places that read it.
constexpr Shadow shadows[] = {{0, 0, 0, 0, 0, 0, false}, {6, 2, 0, 4, 0.009, 0.07, false}, {15, 2, 6, 10, 0.018, 0.06, true}};

QPainterPath rounded(QRectF box, double top, double bottom)
{
    // No corner may take more than half the shorter side, or opposite arcs would overlap.
    const double most = std::min(box.width(), box.height()) / 2;
    top = std::clamp(top, 0.0, most);
    bottom = std::clamp(bottom, 0.0, most);
    QPainterPath path;
    path.moveTo(box.left(), box.top() + top);
    // Angles count against the clock from the right, so 180 with a sweep of -90 leads from the
    // left side to the top. The other arcs go on clockwise, and lines join them.
    path.arcTo(box.left(), box.top(), 2 * top, 2 * top, 180, -90);
    path.arcTo(box.right() - 2 * top, box.top(), 2 * top, 2 * top, 90, -90);
    path.arcTo(box.right() - 2 * bottom, box.bottom() - 2 * bottom, 2 * bottom, 2 * bottom, 0, -90);
    path.arcTo(box.left(), box.bottom() - 2 * bottom, 2 * bottom, 2 * bottom, 270, -90);
    path.closeSubpath();
    return path;
}

// A negative amount shrinks the box, as for the inner border of the edge.
QRectF grown(QRectF box, double by) { return box.adjusted(-by, -by, by, by); }

} // namespace

// All in device pixels.
struct Surface::Shape {
    QSize size;
    double top;
    double bottom;
    double edge;
    double pixels;
    int reach;  // how far shadow and ring go beyond the ground
    int corner; // how far from its border the ground still changes

    Shape(const Surface& surface, double pixels) : pixels(pixels)
    {
        size = QSize(qRound(surface.width() * pixels), qRound(surface.height() * pixels));
        const double most = std::min(size.width(), size.height()) / 2.0;
        top = std::min(surface.radius_ * pixels, most);
        // A negative lower radius, which is the default, means the same as above.
        bottom = std::min((surface.bottomRadius_ < 0 ? surface.radius_ : surface.bottomRadius_) * pixels, most);
        // Whole pixels keep the edge sharp. Half a unit at a ratio of 3 is 1.5 pixels and becomes
        // 2; the colour makes up for it when it is painted.
        edge = surface.edge_.alpha() ? std::max(1.0, std::round(surface.edgeWidth_ * pixels)) : 0;
        const Shadow& shadow = shadows[std::clamp(surface.lift_, 0, 2)];
        // Ring and shadow share this margin, so the larger one decides.
        reach = std::ceil(pixels * std::max(surface.ring_.alpha() ? ringWidth : 0, shadow.reach()));
        // The shadow's curves end lower than the ground's by its fall, and further in by what it
        // starts inside. A radius of 7 with a lift of 1 at a ratio of 1 gives 7 + 4 + 1 = 12.
        corner = std::ceil(std::max({top, bottom, edge}) + (shadow.layers ? shadow.fall + shadow.within : 0) * pixels) + 1;
    }

    // The smallest ground with the same corners.
    QSize sample() const { return {std::min(size.width(), 2 * corner + 3), std::min(size.height(), 2 * corner + 3)}; }
};

Surface::Surface(QQuickItem* parent) : QQuickItem(parent)
{
    setFlag(ItemHasContents);
    connect(this, &Surface::changed, this, &QQuickItem::update);
}

QSGNode* Surface::updatePaintNode(QSGNode* old, UpdatePaintNodeData*)
{
    delete old;
    const double pixels = pixelsOf(*this);
    const Shape shape(*this, pixels);
    const bool isSeen = color_.alpha() || edge_.alpha() || ring_.alpha() || lift_;
    if (shape.size.isEmpty() || !isSeen)
        return nullptr;
    const QPointF start = toWholePixels(*this);
    // Nothing here differs from place to place, so one coloured rectangle does without a texture.
    if (shape.top == 0 && shape.bottom == 0 && shape.edge == 0 && shape.reach == 0) {
        QSGRectangleNode* const plain = window()->createRectangleNode();
        plain->setRect(QRectF(start, QSizeF(shape.size) / pixels));
        plain->setColor(color_);
        return plain;
    }

    const QSize sample = shape.sample();
    // The order matters: shadow, then the ground cut out of it, then ring, ground and edge, each
    // over what came before.
    const auto painted = [&] {
        const int reach = shape.reach;
        QImage image(sample + QSize(2 * reach, 2 * reach), QImage::Format_RGBA64_Premultiplied); // for faint shadows
        image.fill(Qt::transparent);
        QPainter painter(&image);
        painter.setRenderHint(QPainter::Antialiasing);
        painter.setPen(Qt::NoPen);
        const QRectF box(QPointF(reach, reach), sample);
        const QPainterPath ground = rounded(box, shape.top, shape.bottom);

        const Shadow& shadow = shadows[std::clamp(lift_, 0, 2)];
        const bool isDark = color_.lightnessF() < 0.5f; // then so is what lies below, and a faint shadow would vanish
        for (int layer = 0; layer < shadow.layers; ++layer) {
            // With a lift of 2 the layers run from 6 units inside the ground to 22 outside it.
            const double spread = (layer * shadow.step - shadow.within) * pixels;
            const double part = shadow.fades ? 1 - double(layer) / shadow.layers : 1;
            const QRectF place = grown(box, spread).translated(0, shadow.fall * pixels);
            // Corners grow with a layer that goes outwards, which keeps its curve parallel to the
            // ground's; one that starts inside keeps the ground's radius.
            const double more = std::max(0.0, spread);
            painter.fillPath(rounded(place, shape.top + more, shape.bottom + more),
                             QColor::fromRgbF(0, 0, 0, part * (isDark ? shadow.dark : shadow.light)));
        }
        if (lift_) { // a translucent ground doesn't show its own shadow
            painter.setCompositionMode(QPainter::CompositionMode_DestinationOut);
            painter.fillPath(ground, Qt::black);
            painter.setCompositionMode(QPainter::CompositionMode_SourceOver);
        }
        if (ring_.alpha()) {
            // Rounding never gives more than the rounding up in `reach`, so the ring fits into the
            // margin.
            const double wide = std::round(ringWidth * pixels);
            painter.fillPath(rounded(grown(box, wide), shape.top + wide, shape.bottom + wide).subtracted(ground), ring_);
        }
        painter.fillPath(ground, color_);
        if (shape.edge > 0) {
            QColor edge = edge_;
            // Pays for the widening to whole pixels: 1.5 pixels drawn as 2 get 0.75 of the
            // opacity, and 0.5 drawn as 1 get half.
            edge.setAlphaF(edge.alphaF() * std::min(1.0, edgeWidth_ * pixels / shape.edge));
            const QPainterPath inner = rounded(grown(box, -shape.edge), std::max(0.0, shape.top - shape.edge),
                                               std::max(0.0, shape.bottom - shape.edge));
            QPainterPath line = ground;
            line.addPath(inner);
            // Counts what lies within both outlines as outside, so only the strip between them is
            // filled.
            line.setFillRule(Qt::OddEvenFill);
            painter.fillPath(line, edge);
        }
        // The painter has to let go of the image before it is converted.
        painter.end();
        return image.convertToFormat(QImage::Format_ARGB32_Premultiplied);
    };
    // Names the sample's size and not the surface's, which lets different sizes share. Whatever
    // else the painting reads must be named too, or a surface would get another one's picture.
    const QByteArray look = lookOf("surface", sample.width(), sample.height(), shape.top, shape.bottom, edgeWidth_, pixels,
                                   lift_, color_, edge_, ring_);
    auto* const node = new StampNode(stamp(*window(), look, painted));

    // Three columns and rows: the corners as they are, and what lies between them, which is everywhere the same, stretched.
    const auto cut = [&](int whole, int part) {
        const int first = part / 2, last = part - first - (part == whole ? 0 : 1);
        const int reach = shape.reach;
        return std::array<std::array<int, 2>, 4>{{{-reach, 0},
                                                  {first, first + reach},
                                                  {whole - last, part - last + reach},
                                                  {whole + reach, part + 2 * reach}}};
    };
    const auto across = cut(shape.size.width(), sample.width()), down = cut(shape.size.height(), sample.height());
    // The kind picks the side of each pair: 0 for where a field lies, 1 for what it shows of the
    // picture.
    const auto box = [&](int column, int row, int kind) {
        return QRectF(QPointF(across[column][kind], down[row][kind]), QPointF(across[column + 1][kind], down[row + 1][kind]));
    };
    for (int row = 0; row < 3; ++row)
        for (int column = 0; column < 3; ++column) {
            const QRectF place = box(column, row, 0);
            const QRectF lies(start + place.topLeft() / pixels, place.size() / pixels);
            if (row != 1 || column != 1)
                node->add(*window(), lies, box(column, row, 1));
            else if (color_.alpha() && !lies.isEmpty())
                node->add(*window(), lies, color_);
        }
    return node;
}

void Surface::geometryChange(const QRectF& now, const QRectF& before)
{
    QQuickItem::geometryChange(now, before);
    update();
}

void Surface::itemChange(ItemChange change, const ItemChangeData& data)
{
    QQuickItem::itemChange(change, data);
    if (change == ItemDevicePixelRatioHasChanged)
        update();
}

} // namespace korvo::views
