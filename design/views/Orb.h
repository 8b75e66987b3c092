#pragma once

#include "design/marks/OrbDots.h"

#include <QtQuick/QQuickPaintedItem>

namespace korvo::views {

// Draws the voice orb. `VoiceOrb` makes it live.
class Orb : public QQuickPaintedItem {
    Q_OBJECT
    QML_ELEMENT
    Q_PROPERTY(QString mood MEMBER mood_ NOTIFY changed) // idle, listening, thinking, speaking, resting
    Q_PROPERTY(QString before MEMBER before_ NOTIFY changed)
    Q_PROPERTY(qreal blend MEMBER blend_ NOTIFY changed)    // from the mood before, 0 to 1
    Q_PROPERTY(qreal seconds MEMBER seconds_ NOTIFY changed)
    Q_PROPERTY(qreal voice MEMBER voice_ NOTIFY changed)    // how loud it is, 0 to 1; below 0: as if somebody spoke
    Q_PROPERTY(qreal reveal MEMBER reveal_ NOTIFY changed)  // less than 1 while it emerges
    Q_PROPERTY(qreal held MEMBER held_ NOTIFY changed)      // a held press fills the rim, 0 to 1
    Q_PROPERTY(qreal ripple MEMBER ripple_ NOTIFY changed)  // runs from 0 to 1, from `origin`
    Q_PROPERTY(QPointF origin MEMBER origin_ NOTIFY changed) // in radii from the middle, as is `finger`
    Q_PROPERTY(QPointF finger MEMBER finger_ NOTIFY changed) // where the dots part,
    Q_PROPERTY(qreal parting MEMBER parting_ NOTIFY changed) // and how far, 0 to 1
    Q_PROPERTY(int count MEMBER count_ NOTIFY changed)      // dots in a row; 0: as many as fit
    Q_PROPERTY(bool hovered MEMBER hovered_ NOTIFY changed)
    Q_PROPERTY(bool dark MEMBER dark_ NOTIFY changed)
    Q_PROPERTY(bool strong MEMBER strong_ NOTIFY changed)

public:
    explicit Orb(QQuickItem* parent = nullptr);

    void paint(QPainter* painter) override;

Q_SIGNALS:
    void changed();

private:
    OrbMoment moment() const;

    QString mood_ = "idle";
    QString before_ = "idle";
    qreal blend_ = 1;
    qreal seconds_ = 0.6;
    qreal voice_ = 0.8;
    qreal reveal_ = 1;
    qreal held_ = 0;
    qreal ripple_ = 1;
    QPointF origin_;
    QPointF finger_;
    qreal parting_ = 0;
    int count_ = 0;
    bool hovered_ = false;
    bool dark_ = false;
    bool strong_ = false;
};

} // namespace korvo::views
