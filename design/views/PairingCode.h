#pragma once

#include "design/views/Stamp.h"

namespace korvo::views {

// A text as a code to scan. Each of its squares is a whole number of device pixels. A text that is too long has none, and then
// `readable` is false and nothing is drawn.
class PairingCode : public Sign {
    Q_OBJECT
    QML_ELEMENT
    Q_PROPERTY(QString text READ text WRITE setText NOTIFY changed)
    Q_PROPERTY(bool readable READ isReadable NOTIFY changed)

public:
    explicit PairingCode(QQuickItem* parent = nullptr);

    QString text() const { return text_; }
    void setText(const QString& text);
    bool isReadable() const { return side_ > 0; }

Q_SIGNALS:
    void changed();

private:
    QByteArray look() const override;
    void paint(QPainter& painter) const override;

    QString text_;
    std::vector<bool> squares_;
    int side_ = 0;
};

} // namespace korvo::views
