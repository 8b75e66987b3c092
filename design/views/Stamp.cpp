/*
 * Paints pictures in device pixels, turns them into textures and shares them between items that
 * look alike. `Sign` joins its size and pixel ratio with the subclass's `look` and hands that to
 * `stamp`, which calls `paint` only if no living texture has that name. The table holds weak
 * pointers: a texture lives as long as some `StampNode` keeps it.
 */
#include "design/views/Stamp.h"

#include <QtCore/QHash>
#include <QtGui/QPainter>
#include <QtQuick/QQuickWindow>
#include <QtQuick/QSGImageNode>
#include <QtQuick/QSGRectangleNode>

#include <cmath>
#include <utility>

namespace korvo::views {

// Called while the window's thread waits for the renderer, so one table serves all windows.
std::shared_ptr<QSGTexture> stamp(QQuickWindow& window, const QByteArray& look, const std::function<QImage()>& paint)
{
    static QHash<std::pair<QQuickWindow*, QByteArray>, std::weak_ptr<QSGTexture>> stamps;
    static qsizetype most = 256;

    // An unknown look gets an empty entry here. The reference has to hold until the texture is
    // stored, so `paint` must not call `stamp`, as a new entry could move this one.
    std::weak_ptr<QSGTexture>& known = stamps[{&window, look}];
    if (auto texture = known.lock())
        return texture;
    std::shared_ptr<QSGTexture> texture(window.createTextureFromImage(paint(), QQuickWindow::TextureCanUseAtlas));
    known = texture;
    if (stamps.size() > most) {
        stamps.removeIf([](const auto& entry) { return entry.value().expired(); });
        // Doubling keeps sweeps rare: with 200 living entries the next one comes after 400, with
        // 100 after 256.
        most = std::max<qsizetype>(256, 2 * stamps.size());
    }
    return texture;
}

double pixelsOf(const QQuickItem& item)
{
    return item.window() ? item.window()->effectiveDevicePixelRatio() : 1;
}

QPointF toWholePixels(const QQuickItem& item)
{
    const double pixels = pixelsOf(item);
    const QPointF place = item.mapToScene({}) * pixels;
    // At 1.5 pixels a unit, a place of 3 is pixel 4.5, which rounds to 5, so the item is moved by
    // 0.5 / 1.5, a third of a unit.
    return QPointF(std::round(place.x()) - place.x(), std::round(place.y()) - place.y()) / pixels;
}

void StampNode::add(QQuickWindow& window, QRectF place, QRectF part)
{
    if (place.isEmpty())
        return;
    QSGImageNode* const node = window.createImageNode();
    // The image node doesn't own the texture; the shared pointer in this node keeps it alive.
    node->setTexture(texture.get());
    node->setFiltering(QSGTexture::Linear);
    node->setRect(place);
    node->setSourceRect(part);
    node->setFlag(QSGNode::OwnedByParent);
    appendChildNode(node);
}

void StampNode::add(QQuickWindow& window, QRectF place, QColor color)
{
    QSGRectangleNode* const node = window.createRectangleNode();
    node->setRect(place);
    node->setColor(color);
    node->setFlag(QSGNode::OwnedByParent);
    appendChildNode(node);
}

Sign::Sign(QQuickItem* parent) : QQuickItem(parent)
{
    // Without this flag Qt Quick wouldn't ask for a node.
    setFlag(ItemHasContents);
}

QSGNode* Sign::updatePaintNode(QSGNode* old, UpdatePaintNodeData*)
{
    delete old;
    const double pixels = pixelsOf(*this);
    const QSize size = (QSizeF(width(), height()) * pixels).toSize();
    if (size.isEmpty())
        return nullptr;
    const auto painted = [&] {
        QImage image(size, QImage::Format_ARGB32_Premultiplied);
        image.fill(Qt::transparent);
        QPainter painter(&image);
        painter.setRenderHint(QPainter::Antialiasing);
        painter.scale(pixels, pixels);
        paint(painter);
        return image;
    };
    auto* const node = new StampNode(stamp(*window(), lookOf("sign", size.width(), size.height(), pixels) + look(), painted));
    // Laid out from the rounded size, not the item's own, so that a pixel of the picture covers
    // one of the device.
    node->add(*window(), QRectF(toWholePixels(*this), QSizeF(size) / pixels), QRectF({}, size));
    return node;
}

void Sign::geometryChange(const QRectF& now, const QRectF& before)
{
    QQuickItem::geometryChange(now, before);
    update();
}

void Sign::itemChange(ItemChange change, const ItemChangeData& data)
{
    QQuickItem::itemChange(change, data);
    // Another ratio needs another picture though the item's size in units stays the same.
    if (change == ItemDevicePixelRatioHasChanged)
        update();
}

} // namespace korvo::views
