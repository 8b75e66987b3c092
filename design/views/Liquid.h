#pragma once

#include "design/marks/LiquidShape.h"

#include <QtQuick/QQuickPaintedItem>

namespace korvo::views {

// Draws the liquid between the message box and the voice orb. All places are this item's own.
class Liquid : public QQuickPaintedItem {
    Q_OBJECT
    QML_ELEMENT
    Q_PROPERTY(qreal progress MEMBER progress_ NOTIFY changed) // 0 is the box, 1 the sphere; beyond, it swings
    Q_PROPERTY(bool rising MEMBER rising_ NOTIFY changed)
    Q_PROPERTY(QRectF capsule MEMBER capsule_ NOTIFY changed)
    Q_PROPERTY(QRectF sphere MEMBER sphere_ NOTIFY changed)
    Q_PROPERTY(QRectF leading MEMBER leading_ NOTIFY changed)
    Q_PROPERTY(QRectF trailing MEMBER trailing_ NOTIFY changed)
    Q_PROPERTY(QColor above MEMBER above_ NOTIFY changed)    // the colours of its upper
    Q_PROPERTY(QColor below MEMBER below_ NOTIFY changed) // and lower end
    Q_PROPERTY(QColor shine MEMBER shine_ NOTIFY changed)
    Q_PROPERTY(QColor shade MEMBER shade_ NOTIFY changed)
    Q_PROPERTY(QColor edge MEMBER edge_ NOTIFY changed)
    Q_PROPERTY(bool casts MEMBER casts_ NOTIFY changed)  // a shadow
    Q_PROPERTY(QRectF dots READ dots NOTIFY changed)     // where the orb's dots are by now
    Q_PROPERTY(qreal reveal READ reveal NOTIFY changed)

public:
    explicit Liquid(QQuickItem* parent = nullptr);

    QRectF dots() const;
    double reveal() const;
    void paint(QPainter* painter) override;

Q_SIGNALS:
    void changed();

private:
    LiquidShape shape() const;

    qreal progress_ = 0;
    bool rising_ = true;
    QRectF capsule_;
    QRectF sphere_;
    QRectF leading_;
    QRectF trailing_;
    QColor above_ = Qt::white;
    QColor below_ = Qt::white;
    QColor shine_ = Qt::transparent;
    QColor shade_ = Qt::transparent;
    QColor edge_ = Qt::black;
    bool casts_ = true;
};

} // namespace korvo::views
