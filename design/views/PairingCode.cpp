/*
 * Encodes a text as a QR code when it is set and draws it later from the squares it kept.
 * `setText` ends with `changed`, which the constructor ties to `update`; the next frame then comes
 * through `Sign`, which asks `look` for the name of the picture and calls `paint` if no such
 * picture is held.
 */
#include "design/views/PairingCode.h"

#include <QtGui/QPainter>
#include <qrcodegen/qrcodegen.hpp>

namespace korvo::views {

PairingCode::PairingCode(QQuickItem* parent) : Sign(parent)
{
    setImplicitSize(210, 210);
    connect(this, &PairingCode::changed, this, &QQuickItem::update);
}

void PairingCode::setText(const QString& text)
{
    if (text_ == text)
        return;
    text_ = text;
    // Emptied before encoding, so an empty or too long text leaves no squares of the former one.
    side_ = 0;
    squares_.clear();
    if (!text.isEmpty())
        try {
            const QByteArray bytes = text.toUtf8();
            const auto code = qrcodegen::QrCode::encodeBinary({bytes.begin(), bytes.end()}, qrcodegen::QrCode::Ecc::MEDIUM);
            side_ = code.getSize();
            for (int row = 0; row < side_; ++row)
                for (int column = 0; column < side_; ++column)
                    squares_.push_back(code.getModule(column, row));
        } catch (const qrcodegen::data_too_long&) {
        }
    Q_EMIT changed();
}

QByteArray PairingCode::look() const { return lookOf("code", text_); }

void PairingCode::paint(QPainter& painter) const
{
    if (side_ == 0)
        return;
    const int wide = painter.device()->width();
    // The rest of the division becomes a margin: 210 pixels for 25 squares give squares of 8 and a
    // start of 5.
    const int square = std::max(1, wide / side_), start = (wide - square * side_) / 2;
    // `Sign` has scaled the painter to the item's measures, but squares are counted in device
    // pixels.
    painter.resetTransform();
    painter.setRenderHint(QPainter::Antialiasing, false);
    for (int row = 0; row < side_; ++row)
        for (int column = 0; column < side_; ++column)
            if (squares_[row * side_ + column])
                painter.fillRect(start + column * square, start + row * square, square, square, QColor(0x141911));
}

} // namespace korvo::views
