/*
 * Lays out and paints a text whose digits each get a cell as wide as a zero. One routine cuts the
 * text for both uses: after a change it only measures, with a callback that draws nothing, and in
 * painting the callback draws each part. Both must take the same font, or the item's size no
 * longer fits what is drawn.
 */
#include "design/views/FixedDigits.h"

#include <QtGui/QFontMetricsF>
#include <QtGui/QPainter>

#include <cmath>
#include <functional>

namespace korvo::views {
namespace {

// Cuts the text into digits, each in the middle of its place, and what stands between them. Gives the whole width.
double place(const QString& text, const QFontMetricsF& metrics, const std::function<void(double, const QString&)>& put)
{
    // Rounded up: a zero 7.3 wide gives cells of 8, and a "1" 5 wide is put 1.5 into its cell.
    const double digit = std::ceil(metrics.horizontalAdvance('0'));
    double at = 0;
    for (qsizetype start = 0, end; start < text.size(); start = end) {
        end = start + 1;
        if (text[start].isDigit()) {
            const QString part = text.mid(start, 1);
            put(at + (digit - metrics.horizontalAdvance(part)) / 2, part);
            at += digit;
            continue;
        }
        // What stands between digits stays in one piece, so it keeps its natural spacing.
        while (end < text.size() && !text[end].isDigit())
            ++end;
        const QString part = text.mid(start, end - start);
        put(at, part);
        at += metrics.horizontalAdvance(part);
    }
    return std::ceil(at);
}

} // namespace

FixedDigits::FixedDigits(QQuickItem* parent) : Sign(parent)
{
    connect(this, &FixedDigits::changed, this, [this] {
        const QFontMetricsF metrics(font_);
        setImplicitSize(place(text_, metrics, [](double, const QString&) {}), std::ceil(metrics.height()));
        setBaselineOffset(metrics.ascent());
        update();
    });
}

void FixedDigits::paint(QPainter& painter) const
{
    const QFontMetricsF metrics(font_);
    painter.setFont(font_);
    painter.setPen(color_);
    place(text_, metrics, [&](double at, const QString& part) { painter.drawText(QPointF(at, metrics.ascent()), part); });
}

} // namespace korvo::views
