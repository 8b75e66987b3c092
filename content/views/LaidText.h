#pragma once

#include "content/reply/CodeTokens.h"
#include "content/reply/Selection.h"
#include "content/views/ReplyStyle.h"

#include <QtCore/QRectF>
#include <QtGui/QTextLayout>

#include <span>
#include <vector>

class QQuickItem;
class QSGNode;

namespace korvo::content {

double indentOf(int depth);
constexpr double sideways = 500; // laid out of a wide table on each side of what is seen

// Breaks a text into lines that are `pitch` apart and gives their height. Without a width only its own breaks count.
constexpr double endless = 1e7;
double breakLines(QTextLayout& layout, double width, double pitch, Qt::Alignment side = Qt::AlignLeft,
                  Qt::LayoutDirection direction = Qt::LayoutDirectionAuto);
double widthOf(const QTextLayout& layout); // of its longest line

// A block, or a part of a long one, as lines of glyphs: what a reply draws, finds places in and selects from. Offsets are
// those of the block's text.
class LaidText {
public:
    // Code whose lines shouldn't break gets `endless` width. `moved` is how far it's moved sideways: of a table with many columns only those around there are laid out.
    LaidText(std::shared_ptr<const Block> block, Cell part, double width, const ReplyStyle& style,
             std::span<const CodeToken> tokens = {}, double moved = 0);

    double height() const { return height_; }
    double contentWidth() const { return contentWidth_; } // if it is more than the width, it can be moved sideways
    double firstLineWidth() const;

    std::uint32_t offsetAt(QPointF point) const;
    std::uint32_t lineStart(std::uint32_t offset) const;
    std::uint32_t lineEnd(std::uint32_t offset) const;
    const Run* runAt(QPointF point) const;
    QRectF caretAt(std::uint32_t offset) const;
    std::vector<QRectF> areaOf(Cell part) const;

    // Nodes for all that is seen of it: what lies behind the words, and the words.
    void draw(QSGNode* below, QSGNode* above, QQuickItem* item, const ReplyStyle& style) const;

private:
    enum class Ink : std::uint8_t { Normal, Muted, Accent, Keyword, String, Number };
    struct Stretch { // of UTF-16 text
        int from = 0;
        int to = 0;
        Ink ink = Ink::Normal;
        std::uint8_t looks = 0;
    };
    struct Part {
        std::unique_ptr<QTextLayout> layout;
        QPointF at;
        Cell bytes;
        Ink ink = Ink::Normal;
        bool isMarker = false; // of an item: no part of the text
        std::vector<Stretch> stretches;

        int toUtf16(std::uint32_t offset) const;
        std::uint32_t toBytes(int place) const;
        bool isAscii() const { return layout->text().size() == static_cast<qsizetype>(bytes.to - bytes.from); }
        QRectF area() const { return layout->boundingRect().translated(at); }
    };

    void layOutWords(Cell part, double width, const ReplyStyle& style);
    void layOutCode(Cell part, double width, const ReplyStyle& style, std::span<const CodeToken> tokens);
    void layOutTable(Cell part, double width, double moved, const ReplyStyle& style);
    Part& add(Cell bytes, const QFont& font);
    void addRuns(Part& part, const QFont& font, const ReplyStyle& style);
    const Part* partAt(QPointF point) const;
    const Part* partOf(std::uint32_t offset) const;

    std::shared_ptr<const Block> owner_;
    const Block& block_;
    std::vector<Part> parts_;
    std::vector<QRectF> rules_; // lines between rows, beside quotes
    double height_ = 0;
    double contentWidth_ = 0;
};

} // namespace korvo::content
