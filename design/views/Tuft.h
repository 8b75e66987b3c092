#pragma once

#include "design/views/Stamp.h"

namespace korvo::views {

// The app's own mark, three blades of grass, which can also tell a state: idle, working (`phase` moves it, 1 is a whole
// wave), done, waiting, failed, offline.
class Tuft : public Sign {
    Q_OBJECT
    QML_ELEMENT
    Q_PROPERTY(QString shows MEMBER shows_ NOTIFY changed)
    Q_PROPERTY(qreal phase MEMBER phase_ NOTIFY changed)
    Q_PROPERTY(QColor color MEMBER color_ NOTIFY changed)
    Q_PROPERTY(QColor waiting MEMBER waiting_ NOTIFY changed) // of the dot
    Q_PROPERTY(QColor failed MEMBER failed_ NOTIFY changed)   // of the broken tip

public:
    explicit Tuft(QQuickItem* parent = nullptr);

Q_SIGNALS:
    void changed();

private:
    QByteArray look() const override;
    void paint(QPainter& painter) const override;

    QString shows_ = "idle";
    qreal phase_ = 0;
    QColor color_ = Qt::black;
    QColor waiting_ = Qt::black;
    QColor failed_ = Qt::black;
};

} // namespace korvo::views
