#pragma once

#include "design/views/Stamp.h"

namespace korvo::views {

// The disc with an agent's sign, in a square of 48 parts. `AgentMark` gives it its colours and its ring.
class AgentSign : public Sign {
    Q_OBJECT
    QML_ELEMENT
    Q_PROPERTY(QString agent MEMBER agent_ NOTIFY changed) // claude, codex, opencode, antigravity; any other has a plain ring
    Q_PROPERTY(QColor fill MEMBER fill_ NOTIFY changed)
    Q_PROPERTY(QColor edge MEMBER edge_ NOTIFY changed)
    Q_PROPERTY(QColor color MEMBER color_ NOTIFY changed)
    Q_PROPERTY(qreal disc MEMBER disc_ NOTIFY changed) // its radius in those parts

public:
    explicit AgentSign(QQuickItem* parent = nullptr);

Q_SIGNALS:
    void changed();

private:
    QByteArray look() const override;
    void paint(QPainter& painter) const override;

    QString agent_;
    QColor fill_ = Qt::transparent;
    QColor edge_ = Qt::transparent;
    QColor color_ = Qt::black;
    qreal disc_ = 21;
};

} // namespace korvo::views
