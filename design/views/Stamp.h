#pragma once

#include <QtCore/QByteArray>
#include <QtGui/QColor>
#include <QtGui/QImage>
#include <QtQuick/QQuickItem>
#include <QtQuick/QSGNode>
#include <QtQuick/QSGTexture>

#include <functional>
#include <memory>

namespace korvo::views {

// What several items of a window show alike is painted once and held once: `look` says all that the picture depends on.
// Every renderer gets the same pixels, painted here.
std::shared_ptr<QSGTexture> stamp(QQuickWindow& window, const QByteArray& look, const std::function<QImage()>& paint);

// How many device pixels a length is.
double pixelsOf(const QQuickItem& item);

// Where an item's own place lies between two device pixels: added to what it draws, it lies on whole ones.
QPointF toWholePixels(const QQuickItem& item);

// A part of an item that keeps its texture as long as it's shown.
struct StampNode : QSGNode {
    explicit StampNode(std::shared_ptr<QSGTexture> texture) : texture(std::move(texture)) {}
    void add(QQuickWindow& window, QRectF place, QRectF part); // `part` in pixels of the picture
    void add(QQuickWindow& window, QRectF place, QColor color);

    std::shared_ptr<QSGTexture> texture;
};

// A sign that is as large as its item.
class Sign : public QQuickItem {
    Q_OBJECT
    QML_ANONYMOUS

protected:
    explicit Sign(QQuickItem* parent);

    virtual QByteArray look() const = 0;
    virtual void paint(QPainter& painter) const = 0; // in the item's own measures

    QSGNode* updatePaintNode(QSGNode* old, UpdatePaintNodeData*) override;
    void geometryChange(const QRectF& now, const QRectF& before) override;
    void itemChange(ItemChange change, const ItemChangeData& data) override;
};

// Names a look by its values.
template <class... Value>
QByteArray lookOf(const char* kind, const Value&... value)
{
    QByteArray look(kind);
    const auto add = [&](const auto& part) { look.append('/').append(part); };
    const auto text = [](const auto& part) {
        if constexpr (requires { part.rgba(); })
            return QByteArray::number(part.rgba(), 16);
        else if constexpr (std::is_arithmetic_v<std::remove_cvref_t<decltype(part)>>)
            return QByteArray::number(static_cast<double>(part), 'g', 6);
        else
            return part.toUtf8();
    };
    (add(text(value)), ...);
    return look;
}

} // namespace korvo::views
