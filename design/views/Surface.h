#pragma once

#include <QtGui/QColor>
#include <QtQuick/QQuickItem>

namespace korvo::views {

// A ground to put things on: rounded, with a thin edge inside it, a ring around it for focus, and a soft shadow if it
// floats. Whatever its size, only its corners are painted.
class Surface : public QQuickItem {
    Q_OBJECT
    QML_ELEMENT
    Q_PROPERTY(QColor color MEMBER color_ NOTIFY changed)
    Q_PROPERTY(QColor edge MEMBER edge_ NOTIFY changed)
    Q_PROPERTY(qreal edgeWidth MEMBER edgeWidth_ NOTIFY changed) // never less than a device pixel, but fainter then
    Q_PROPERTY(QColor ring MEMBER ring_ NOTIFY changed)
    Q_PROPERTY(qreal radius MEMBER radius_ NOTIFY changed)
    Q_PROPERTY(qreal bottomRadius MEMBER bottomRadius_ NOTIFY changed) // where the lower corners differ
    Q_PROPERTY(int lift MEMBER lift_ NOTIFY changed) // 0: lies flat, 1: floats in the page, 2: lies over the window

public:
    explicit Surface(QQuickItem* parent = nullptr);

Q_SIGNALS:
    void changed();

private:
    struct Shape;

    QSGNode* updatePaintNode(QSGNode* old, UpdatePaintNodeData*) override;
    void geometryChange(const QRectF& now, const QRectF& before) override;
    void itemChange(ItemChange change, const ItemChangeData& data) override;

    QColor color_ = Qt::transparent;
    QColor edge_ = Qt::transparent;
    QColor ring_ = Qt::transparent;
    qreal edgeWidth_ = 0.5;
    qreal radius_ = 0;
    qreal bottomRadius_ = -1;
    int lift_ = 0;
};

} // namespace korvo::views
