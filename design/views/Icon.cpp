/*
 * Draws an icon as text in an icon typeface chosen by the weight, centred in a square box. A new
 * size changes the implicit size as well as the picture; the other properties only ask for a
 * repaint.
 */
#include "design/views/Icon.h"

#include <QtGui/QPainter>

namespace korvo::views {

Icon::Icon(QQuickItem* parent) : Sign(parent)
{
    const auto resize = [this] { setImplicitSize(size_, size_); };
    connect(this, &Icon::changed, this, &QQuickItem::update);
    connect(this, &Icon::resized, this, resize);
    connect(this, &Icon::resized, this, &QQuickItem::update);
    // The default size sends no signal, so the first implicit size is set by hand.
    resize();
}

QByteArray Icon::look() const { return lookOf("icon", name_, weight_, size_, color_); }

void Icon::paint(QPainter& painter) const
{
    if (name_.isEmpty())
        return;
    const bool isRegular = weight_ == "regular";
    // In bold, "arrow-up" is written as "arrow-up-bold" in the bold typeface.
    QFont font(isRegular ? "Phosphor" : weight_ == "bold" ? "Phosphor-Bold" : "Phosphor-Fill");
    font.setPixelSize(qRound(size_));
    font.setHintingPreference(QFont::PreferNoHinting);
    // The typeface joins a name's letters to one sign; but a single letter joins nothing.
    const QString letters = name_ == "x" && isRegular ? QString(QChar(0xE4F6)) : isRegular ? name_ : name_ + '-' + weight_;
    painter.setFont(font);
    painter.setPen(color_);
    painter.drawText(QRectF(0, 0, width(), height()), Qt::AlignCenter | Qt::TextDontClip, letters);
}

} // namespace korvo::views
