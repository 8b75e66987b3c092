/*
 * Works out the fonts and line distances of replies from two usual fonts and a step of text size.
 * The setters store their input and call derive(), which rebuilds the whole set, raises the
 * measures() number and emits changed(). Colours don't pass through derive(), so changing one
 * leaves that number alone.
 */
#include "content/views/ReplyStyle.h"

#include "design/Type.h"

#include <QtGui/QFontMetricsF>

#include <cmath>

namespace korvo::content {
namespace {

QFont made(QFont from, int larger, QFont::Weight weight)
{
    from.setPixelSize(from.pixelSize() + larger);
    from.setWeight(weight);
    return from;
}

double lineOf(const QFont& font, double gap) { return std::round(QFontMetricsF(font).height() + gap); }

} // namespace

ReplyStyle::ReplyStyle(QObject* parent) : QObject(parent)
{
    usualFont_.setPixelSize(14);
    usualCodeFont_.setPixelSize(12);
    derive();
}

void ReplyStyle::setFont(const QFont& font)
{
    usualFont_ = font;
    derive();
}

void ReplyStyle::setCodeFont(const QFont& font)
{
    usualCodeFont_ = font;
    derive();
}

void ReplyStyle::setStep(int step)
{
    if (step == step_)
        return;
    step_ = step;
    derive();
}

void ReplyStyle::derive()
{
    const auto sized = [&](QFont font) {
        // Rounds to whole pixels and keeps at least 1, because QFont takes no pixel size of 0 or
        // less.
        font.setPixelSize(std::max(1, static_cast<int>(std::lround(font.pixelSize() * textSizeOfStep(step_) / textSizeOfStep(0)))));
        return font;
    };
    const QFont body = faces_[0] = sized(usualFont_);
    code_ = sized(usualCodeFont_);
    for (std::uint8_t looks = 1; looks < faces_.size(); ++looks) {
        QFont& face = faces_[looks] = looks & monospace ? code_ : body;
        // Code inside a sentence has its family from the code font but its size from the body:
        // with a body of 14 it gets 13, while code_ stays at 12.
        if (looks & monospace)
            face.setPixelSize(body.pixelSize() - 1);
        if (looks & strong)
            face.setWeight(QFont::DemiBold);
        face.setItalic(looks & emphasis);
    }
    title_ = made(body, 3, QFont::Bold);
    heading_ = made(body, 1, QFont::DemiBold);
    tableHead_ = made(body, -2, QFont::Medium);
    line_ = lineOf(body, 5);
    codeLine_ = lineOf(code_, 3);
    digit_ = QFontMetricsF(code_).horizontalAdvance('0');
    // Raised before the signal, so that a listener comparing measures() sees the new number.
    ++measures_;
    Q_EMIT changed();
}

const QFont& ReplyStyle::faceOf(const Block& block) const
{
    return block.kind != Block::Kind::Heading ? faces_[0] : block.level == 1 ? title_ : heading_;
}

} // namespace korvo::content
