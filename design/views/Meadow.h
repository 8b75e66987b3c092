#pragma once

#include <QtQuick/QQuickPaintedItem>

namespace korvo::views {

// A band of grass. It grows in, sways with the wind and the voice, and parts under the pointer. `VoiceMeadow` makes it live.
class Meadow : public QQuickPaintedItem {
    Q_OBJECT
    QML_ELEMENT
    Q_PROPERTY(qreal tile MEMBER tile_ NOTIFY changed)   // a tuft's place
    Q_PROPERTY(int seed MEMBER seed_ NOTIFY changed)
    Q_PROPERTY(qreal fill MEMBER fill_ NOTIFY changed)   // how many tiles grow
    Q_PROPERTY(qreal curve MEMBER curve_ NOTIFY changed) // how they thin out upwards
    Q_PROPERTY(qreal seconds MEMBER seconds_ NOTIFY changed)
    Q_PROPERTY(qreal level MEMBER level_ NOTIFY changed) // of the voice, 0 to 0.55
    Q_PROPERTY(qreal age MEMBER age_ NOTIFY changed)     // seconds; full-grown at 2
    Q_PROPERTY(QPointF finger MEMBER finger_ NOTIFY changed)
    Q_PROPERTY(qreal parting MEMBER parting_ NOTIFY changed) // 0 to 1
    Q_PROPERTY(bool dark MEMBER dark_ NOTIFY changed)

public:
    explicit Meadow(QQuickItem* parent = nullptr);

    void paint(QPainter* painter) override;

Q_SIGNALS:
    void changed();

private:
    qreal tile_ = 16;
    int seed_ = 1;
    qreal fill_ = 0.78;
    qreal curve_ = 1.8;
    qreal seconds_ = 0;
    qreal level_ = 0;
    qreal age_ = 2;
    QPointF finger_;
    qreal parting_ = 0;
    bool dark_ = false;
};

} // namespace korvo::views
