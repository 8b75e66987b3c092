#pragma once

#include "design/views/Stamp.h"

namespace korvo::views {

// A Phosphor icon by its own name, "arrow-up". `size` is its box; its strokes fit the words beside it: "bold" beside medium
// and heavier ones, "fill" for states.
class Icon : public Sign {
    Q_OBJECT
    QML_ELEMENT
    Q_PROPERTY(QString name MEMBER name_ NOTIFY changed)
    Q_PROPERTY(QString weight MEMBER weight_ NOTIFY changed)
    Q_PROPERTY(qreal size MEMBER size_ NOTIFY resized)
    Q_PROPERTY(QColor color MEMBER color_ NOTIFY changed)

public:
    explicit Icon(QQuickItem* parent = nullptr);

Q_SIGNALS:
    void changed();
    void resized();

private:
    QByteArray look() const override;
    void paint(QPainter& painter) const override;

    QString name_;
    QString weight_ = "regular";
    qreal size_ = 16;
    QColor color_ = Qt::black;
};

} // namespace korvo::views
