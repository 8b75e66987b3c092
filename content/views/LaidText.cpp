/*
 * Lays out a block, or a byte range of it, as positioned text parts, and answers questions about
 * places in it. The constructor picks one layout by the block's kind, which fills parts_, rules_
 * and the sizes; after that the object is only read. Callers speak in byte offsets of the UTF-8
 * text while QTextLayout counts UTF-16 units, so each lookup passes through toUtf16 or toBytes. A
 * lookup first finds the part, then the line, then the place in it. Drawing walks the same lines
 * and cuts them where the ink changes.
 */
#include "content/views/LaidText.h"

#include "content/views/SceneText.h"

#include <QtGui/QFontMetricsF>

#include <algorithm>
#include <cmath>
#include <numeric>

namespace korvo::content {
namespace {

// codeGround is used twice: as the overhang of the ground behind monospace text, and as the extra
// width of the spaces beside it. The two have to stay equal, or the ground touches the
// neighbouring words.
constexpr double markerGap = 6, quoteInset = 15, codeGround = 3;
constexpr double columnGap = 20, narrowestColumn = 96, rowPadding = 6;
constexpr std::size_t mostMeasuredCells = 200;

QString toText(std::string_view text)
{
    QString shown = QString::fromUtf8(text.data(), static_cast<qsizetype>(text.size()));
    // QTextLayout breaks a line at this character. It replaces one unit by one unit, so the length
    // still tells whether the text is ASCII, and the byte counts below take it as the single byte
    // of '\n'.
    shown.replace('\n', QChar::LineSeparator);
    return shown;
}

bool hasRightToLeft(const QString& text)
{
    return std::ranges::any_of(text, [](QChar letter) {
        return letter.unicode() >= 0x590 && (letter.direction() == QChar::DirR || letter.direction() == QChar::DirAL);
    });
}

// What a stretch of a line covers from left to right; more than one piece where text runs in both directions.
template <class Add>
void eachSpan(const QTextLine& line, int from, int to, bool isMixed, Add add)
{
    // The two ends may come in either order, so callers sort them.
    if (!isMixed)
        return add(line.cursorToX(from), line.cursorToX(to));
    double left = line.cursorToX(from), right = left;
    for (int place = from; place < to; ++place) {
        const double one = line.cursorToX(place), other = line.cursorToX(place + 1);
        // A letter that doesn't touch the piece so far, give or take half a pixel, starts a new
        // one. With letters at 0–10, 10–20 and 50–40, the first piece is 0–20 and the second
        // 40–50.
        if (std::min(one, other) > right + 0.5 || std::max(one, other) < left - 0.5) {
            add(left, right);
            left = right = one;
        }
        left = std::min({left, one, other});
        right = std::max({right, one, other});
    }
    add(left, right);
}

// Gives columns the room that there is. If it isn't enough, the widest ones share what the others leave.
void fitColumns(std::vector<double>& widths, double room)
{
    const double wanted = std::accumulate(widths.begin(), widths.end(), 0.0);
    if (wanted <= room) {
        // Spare room is shared in proportion: 100 and 200 in a room of 450 become 150 and 300.
        // Where all are 0 wide they get equal shares, which also avoids a division by zero.
        for (double& column : widths)
            column = wanted > 0 ? column * room / wanted : room / static_cast<double>(widths.size());
        return;
    }
    std::vector<double> sorted = widths;
    std::ranges::sort(sorted);
    double most = narrowestColumn;
    for (std::size_t column = 0; column < sorted.size(); ++column) {
        // Going from the narrowest up, each column that fits its equal share leaves the rest to
        // the others. Widths 50, 300 and 400 in 450: the share is 150, so 50 stays; then 400 / 2 =
        // 200 is too little for 300, and both wide columns get 200. The limit doesn't fall below
        // narrowestColumn, so the sum may still exceed the room, and the table is then wider than
        // its place.
        const double share = room / static_cast<double>(sorted.size() - column);
        most = std::max(most, share);
        if (sorted[column] > share)
            break;
        room -= sorted[column];
    }
    for (double& column : widths)
        column = std::min(column, most);
}

} // namespace

double indentOf(int depth)
{
    constexpr int deepest = 6;
    return std::min(depth, deepest) * 12;
}

double breakLines(QTextLayout& layout, double width, double pitch, Qt::Alignment side, Qt::LayoutDirection direction)
{
    // Right-to-left text goes to the right edge, but only in a finite width: aligned right in an
    // endless one, it would end up millions of pixels away.
    const bool isTurned = side == Qt::AlignLeft && direction == Qt::LayoutDirectionAuto && width < endless
        && layout.text().isRightToLeft();
    QTextOption option(isTurned ? Qt::AlignRight : side);
    option.setTextDirection(direction);
    option.setWrapMode(width < endless ? QTextOption::WrapAtWordBoundaryOrAnywhere : QTextOption::ManualWrap);
    option.setTabStopDistance(4 * QFontMetricsF(layout.font()).horizontalAdvance(' '));
    layout.setTextOption(option);
    layout.beginLayout();
    double height = 0;
    for (QTextLine line = layout.createLine(); line.isValid(); line = layout.createLine()) {
        // The width has to be set before the height is read, since this is what fills the line
        // with text.
        line.setLineWidth(width);
        const double room = std::max(pitch, std::ceil(line.height()));
        line.setPosition({0, height + std::floor((room - line.height()) / 2)});
        height += room;
    }
    layout.endLayout();
    return height;
}

double widthOf(const QTextLayout& layout)
{
    double width = 0;
    for (int line = 0; line < layout.lineCount(); ++line)
        width = std::max(width, layout.lineAt(line).naturalTextWidth());
    // Rounded up, so that text laid out again in this width doesn't wrap for want of a fraction.
    return std::ceil(width);
}

// Offsets outside the part are clamped to its ends, which lets callers pass ranges that reach
// beyond it. In ASCII text bytes and units are the same; otherwise the units are walked and their
// UTF-8 sizes added up. Each half of a surrogate pair counts 2, as the pair takes 4 bytes. In
// "aé€", byte 3 is place 2: 1 for a, 2 for é. An offset within a character gives the place after
// it.
int LaidText::Part::toUtf16(std::uint32_t offset) const
{
    const auto bytesBefore = static_cast<qsizetype>(std::clamp(offset, bytes.from, bytes.to) - bytes.from);
    if (isAscii())
        return static_cast<int>(bytesBefore);
    const QString& text = layout->text();
    qsizetype place = 0;
    for (qsizetype count = 0; count < bytesBefore && place < text.size(); ++place) {
        const char16_t unit = text[place].unicode();
        count += unit < 0x80 || text[place] == QChar::LineSeparator ? 1 : unit < 0x800 || QChar::isSurrogate(unit) ? 2 : 3;
    }
    return static_cast<int>(place);
}

// The reverse of toUtf16. Both have to count sizes alike, or selections drift from the text that
// is shown.
std::uint32_t LaidText::Part::toBytes(int place) const
{
    if (isAscii())
        return bytes.from + static_cast<std::uint32_t>(place);
    std::uint32_t count = 0;
    for (const QChar letter : QStringView(layout->text()).left(place)) {
        const char16_t unit = letter.unicode();
        count += unit < 0x80 || letter == QChar::LineSeparator ? 1 : unit < 0x800 || QChar::isSurrogate(unit) ? 2 : 3;
    }
    return std::min(bytes.from + count, bytes.to);
}

// The block mustn't be null. block_ refers into what owner_ keeps alive, and owner_ has to stay
// declared before it, because members are initialised in that order.
LaidText::LaidText(std::shared_ptr<const Block> block, Cell part, double width, const ReplyStyle& style,
                   std::span<const CodeToken> tokens, double moved)
    : owner_(std::move(block)), block_(*owner_)
{
    switch (block_.kind) {
    case Block::Kind::Code: layOutCode(part, width, style, tokens); break;
    case Block::Kind::Table: layOutTable(part, width, moved, style); break;
    case Block::Kind::Divider:
        // One pixel with 8 above and 8 below makes the height of 17.
        rules_.emplace_back(0, 8, width, 1);
        height_ = 17;
        break;
    default: layOutWords(part, width, style);
    }
}

// The reference holds only until the next part is added, as parts_ may then move its elements.
LaidText::Part& LaidText::add(Cell bytes, const QFont& font)
{
    Part& part = parts_.emplace_back();
    part.bytes = bytes;
    part.layout =
        std::make_unique<QTextLayout>(toText(std::string_view(block_.text).substr(bytes.from, bytes.to - bytes.from)), font);
    // Keeps the shaped glyphs after layout, so later questions about places and drawing needn't
    // shape the text again.
    part.layout->setCacheEnabled(true);
    return part;
}

// Turns the block's runs into stretches for drawing and font formats for layout. Call it before
// breakLines, since the fonts decide the widths.
void LaidText::addRuns(Part& part, const QFont& font, const ReplyStyle& style)
{
    QList<QTextLayout::FormatRange> formats;
    // Finds the first run that ends after the part begins, which needs runs in ascending order. A
    // run that crosses an edge of the part is cut by toUtf16.
    auto run = std::ranges::upper_bound(block_.runs, part.bytes.from, {}, &Run::to);
    for (; run != block_.runs.end() && run->from < part.bytes.to; ++run) {
        const int from = part.toUtf16(run->from), to = part.toUtf16(run->to);
        part.stretches.push_back({from, to, run->looks & link ? Ink::Accent : part.ink, run->looks});
        // Other looks, such as a link or a strike, change only the drawing, so the stretch is
        // enough.
        if (!(run->looks & (strong | emphasis | monospace)))
            continue;
        QFont face = style.face(run->looks);
        // Keeps the face's difference in size from the normal font: a face of 13 beside a normal
        // 15 becomes 18 in a heading of 20. The larger weight wins, so code in a bold heading
        // stays bold.
        face.setPixelSize(face.pixelSize() + font.pixelSize() - style.font().pixelSize());
        face.setWeight(std::max(face.weight(), font.weight()));
        const auto add = [&](int start, int end, const QFont& with) {
            QTextCharFormat format;
            format.setFont(with);
            formats.push_back({start, end - start, format});
        };
        add(from, to, face);
        if (run->looks & monospace) { // its ground reaches over its ends
            QFont wide = font;
            // Widens the space on either side by as much as the ground sticks out. Where no space
            // adjoins, nothing is added.
            wide.setWordSpacing(codeGround);
            const QString& text = part.layout->text();
            if (from > 0 && text[from - 1] == ' ')
                add(from - 1, from, wide);
            if (to < text.size() && text[to] == ' ')
                add(to, to + 1, wide);
        }
    }
    if (!formats.empty())
        part.layout->setFormats(formats);
}

void LaidText::layOutWords(Cell bytes, double width, const ReplyStyle& style)
{
    double indent = indentOf(block_.depth) + (block_.quote >= 0 ? quoteInset : 0);
    if (block_.kind == Block::Kind::Item) {
        // Measured even if this part isn't the first of the item, so that later parts start at the
        // same indent as the first. The marker itself is added only to the part that begins at 0.
        QTextLayout marker(QString::fromStdString(block_.label), style.font());
        breakLines(marker, endless, style.line());
        const double markerWidth = std::ceil(marker.lineAt(0).naturalTextWidth());
        if (bytes.from == 0) {
            Part& part = parts_.emplace_back();
            part.layout = std::make_unique<QTextLayout>(marker.text(), style.font());
            part.ink = Ink::Muted;
            part.isMarker = true;
            part.at = {indent, 0};
            breakLines(*part.layout, endless, style.line());
        }
        indent += markerWidth + markerGap;
    }
    const QFont& font = style.faceOf(block_);
    Part& part = add(bytes, font);
    part.at = {indent, 0};
    addRuns(part, font, style);
    const double pitch = block_.kind == Block::Kind::Heading && block_.level == 1 ? style.line() + 3 : style.line();
    // At least 40 wide, so that deep nesting in a narrow view still leaves room for words.
    height_ = breakLines(*part.layout, std::max(width - indent, 40.0), pitch);
    contentWidth_ = width;
}

void LaidText::layOutCode(Cell bytes, double width, const ReplyStyle& style, std::span<const CodeToken> tokens)
{
    Part& part = add(bytes, style.codeFont());
    // As with runs, tokens have to be in ascending order; those that end before this part are
    // skipped.
    auto token = std::ranges::upper_bound(tokens, bytes.from, {}, &CodeToken::to);
    for (; token != tokens.end() && token->from < bytes.to; ++token) {
        using Kind = CodeToken::Kind;
        const Ink ink = token->kind == Kind::String ? Ink::String
            : token->kind == Kind::Comment          ? Ink::Muted
            : token->kind == Kind::Number           ? Ink::Number
                                                    : Ink::Keyword;
        part.stretches.push_back({part.toUtf16(token->from), part.toUtf16(token->to), ink, 0});
    }
    // The direction is fixed, so a text that starts with right-to-left letters doesn't move to the
    // other side.
    height_ = breakLines(*part.layout, width, style.codeLine(), Qt::AlignLeft, Qt::LeftToRight);
    contentWidth_ = widthOf(*part.layout);
}

// Cells lie row by row in one list, the first row being the head. The part has to begin with the
// first cell of a row, and there has to be at least one column, as cells are assigned to columns
// by remainder. With 3 columns, a part that holds just the second row has first = 3 and last = 5,
// both included.
void LaidText::layOutTable(Cell bytes, double width, double moved, const ReplyStyle& style)
{
    const std::size_t columns = block_.columns.size();
    const auto first = static_cast<std::size_t>(
        std::ranges::lower_bound(block_.cells, bytes.from, {}, &Cell::from) - block_.cells.begin());
    const auto last = static_cast<std::size_t>(
        std::ranges::lower_bound(block_.cells, bytes.to, {}, &Cell::to) - block_.cells.begin());
    const auto fontOf = [&](std::size_t cell) { return cell < columns ? style.tableHead() : style.font(); };
    const auto addCell = [&](std::size_t cell) -> Part& {
        Part& part = add(block_.cells[cell], fontOf(cell));
        part.ink = cell < columns ? Ink::Muted : Ink::Normal;
        addRuns(part, fontOf(cell), style);
        return part;
    };

    // A column is as wide as its longest cell. Of a large table only what is in sight is laid out, so its widths are guessed.
    const bool isLarge = block_.cells.size() > mostMeasuredCells;
    std::vector<double> widths(columns);
    // A large table is guessed from all its cells, not just those of this part, so that its parts
    // agree on the widths. A small one is measured by really laying out the cells of the part.
    for (std::size_t cell = isLarge ? 0 : first; cell < (isLarge ? block_.cells.size() : last + 1); ++cell) {
        double& column = widths[cell % columns];
        if (isLarge) {
            column = std::max(column, (block_.cells[cell].to - block_.cells[cell].from) * style.digit());
        } else {
            Part& part = addCell(cell);
            // Laid out without a width first, to learn how wide the cell would like to be; the
            // loop over rows breaks it again at the fitted width.
            breakLines(*part.layout, endless, style.line());
            column = std::max(column, widthOf(*part.layout));
        }
    }
    fitColumns(widths, width - columnGap * static_cast<double>(columns - 1));

    for (std::size_t row = first; row <= last; row += columns) {
        double x = 0, height = style.line() - 1;
        for (std::size_t column = 0; column < columns && row + column <= last; ++column) {
            const Block::Side side = block_.columns[column];
            // Moved by 800 in a width of 600, the columns that reach into 300 to 1900 are laid
            // out. The others still advance x, so the content width covers the whole table.
            const bool isSeen = !isLarge || (x + widths[column] > moved - sideways && x < moved + width + sideways);
            if (isSeen) {
                // Small tables already have their parts, added in cell order from first, so the
                // index follows from the position.
                Part& part = isLarge ? addCell(row + column) : parts_[row - first + column];
                part.at = {x, height_ + rowPadding};
                height = std::max(height, breakLines(*part.layout, widths[column], style.line() - 1,
                                                     side == Block::Side::Right    ? Qt::AlignRight
                                                         : side == Block::Side::Center ? Qt::AlignHCenter
                                                                                       : Qt::AlignLeft));
            }
            x += widths[column] + columnGap;
        }
        // With a line of 22, a row of one line takes 21 + 12 - 1 = 32.
        height_ += height + 2 * rowPadding - 1;
        contentWidth_ = std::max(contentWidth_, x - columnGap);
        // Compared with the cells of the whole block, so a part that ends in the middle of the
        // table still gets the line under its last row.
        if (row + columns < block_.cells.size())
            rules_.emplace_back(0, height_ - 1, std::max(width, contentWidth_), 1);
    }
}

double LaidText::firstLineWidth() const
{
    return parts_.empty() || parts_[0].layout->lineCount() == 0 ? 0 : parts_[0].layout->lineAt(0).naturalTextWidth();
}

// Gives the nearest part even if the point is outside all of them, and null only if there is no
// text. Distance up or down weighs a thousand times more, so a cell 300 to the side in the same
// row (300) beats one 2 above (2000).
const LaidText::Part* LaidText::partAt(QPointF point) const
{
    const Part* nearest = nullptr;
    double shortest = 0;
    for (const Part& part : parts_) {
        if (part.isMarker)
            continue;
        const QRectF area = part.area();
        const double distance = std::max({area.top() - point.y(), point.y() - area.bottom(), 0.0}) * 1000
            + std::max({area.left() - point.x(), point.x() - area.right(), 0.0});
        if (!nearest || distance < shortest) {
            nearest = &part;
            shortest = distance;
        }
    }
    return nearest;
}

// Picks the last part that starts at or before the offset, which needs parts in the order of the
// text. An offset before all of them gives the first.
const LaidText::Part* LaidText::partOf(std::uint32_t offset) const
{
    const Part* found = nullptr;
    for (const Part& part : parts_)
        if (!part.isMarker && (!found || part.bytes.from <= offset))
            found = &part;
    return found;
}

std::uint32_t LaidText::offsetAt(QPointF point) const
{
    const Part* part = partAt(point);
    if (!part)
        return 0;
    const QPointF inside = point - part->at;
    const QTextLayout& layout = *part->layout;
    // A point above the text falls to the first line, one below it to the last.
    int number = 0;
    while (number + 1 < layout.lineCount() && layout.lineAt(number + 1).y() <= inside.y())
        ++number;
    const QTextLine line = layout.lineAt(number);
    int place = line.xToCursor(inside.x());
    const int end = line.textStart() + line.textLength();
    if (place == end && number + 1 < layout.lineCount() && place > line.textStart())
        place = layout.previousCursorPosition(place); // the end of a line is the start of the next one
    return part->toBytes(place);
}

std::uint32_t LaidText::lineStart(std::uint32_t offset) const
{
    const Part* part = partOf(offset);
    return part ? part->toBytes(part->layout->lineForTextPosition(part->toUtf16(offset)).textStart()) : 0;
}

std::uint32_t LaidText::lineEnd(std::uint32_t offset) const
{
    const Part* part = partOf(offset);
    if (!part)
        return 0;
    const QTextLine line = part->layout->lineForTextPosition(part->toUtf16(offset));
    // This is also where the next line starts, so all but the last line step back by one place.
    // For "ab\ncd", the first line ends at 3 with its break, and the result is 2.
    const int end = line.textStart() + line.textLength();
    const bool isLast = line.lineNumber() + 1 == part->layout->lineCount();
    return part->toBytes(isLast ? end : part->layout->previousCursorPosition(end));
}

// Unlike offsetAt, this takes no nearest place: a point beside the words gives null.
const Run* LaidText::runAt(QPointF point) const
{
    const Part* part = partAt(point);
    if (!part || !part->area().contains(point))
        return nullptr;
    for (int number = 0; number < part->layout->lineCount(); ++number) {
        const QTextLine line = part->layout->lineAt(number);
        if (!line.naturalTextRect().translated(part->at).contains(point))
            continue;
        // Asks for the letter under the point, not the nearest gap between letters; otherwise the
        // right half of a run's last letter would count as behind the run.
        const std::uint32_t offset = part->toBytes(line.xToCursor(point.x() - part->at.x(), QTextLine::CursorOnCharacter));
        const auto run = std::ranges::upper_bound(block_.runs, offset, {}, &Run::to);
        return run != block_.runs.end() && run->from <= offset ? &*run : nullptr;
    }
    return nullptr;
}

QRectF LaidText::caretAt(std::uint32_t offset) const
{
    const Part* part = partOf(offset);
    // A divider has no parts, so its caret is as high as the block.
    if (!part || part->layout->lineCount() == 0)
        return {0, 0, 1, height_};
    const int place = part->toUtf16(offset);
    const QTextLine line = part->layout->lineForTextPosition(place);
    return {part->at.x() + line.cursorToX(place), part->at.y() + line.y(), 1, line.height()};
}

std::vector<QRectF> LaidText::areaOf(Cell bytes) const
{
    std::vector<QRectF> area;
    for (const Part& part : parts_) {
        if (part.isMarker || part.bytes.to < bytes.from || part.bytes.from > bytes.to)
            continue;
        const int from = part.toUtf16(bytes.from), to = part.toUtf16(bytes.to);
        const bool isMixed = !part.isAscii() && hasRightToLeft(part.layout->text());
        for (int number = 0; number < part.layout->lineCount(); ++number) {
            const QTextLine line = part.layout->lineAt(number);
            const int start = std::max(line.textStart(), from), end = std::min(line.textStart() + line.textLength(), to);
            // Leaves out lines that the range merely touches. An empty line within it stays, as
            // does an empty range, and both show as a strip 4 wide.
            if (start > end || (start == end && from != to && line.textLength() > 0))
                continue;
            // Each edge lies halfway to the neighbouring line, so rectangles of adjacent lines
            // meet without a gap. If one line ends at 19 and the next starts at 24, both edges are
            // 21.5, and they round to the same pixel.
            const double top = number == 0 ? 0 : line.y() - (line.y() - part.layout->lineAt(number - 1).rect().bottom()) / 2;
            const double bottom = number + 1 < part.layout->lineCount()
                ? line.rect().bottom() + (part.layout->lineAt(number + 1).y() - line.rect().bottom()) / 2
                : line.rect().bottom() + line.y() - top;
            eachSpan(line, start, end, isMixed, [&](double one, double other) {
                const double left = std::min(one, other), right = std::max(one, other);
                const double first = std::round(part.at.y() + top), last = std::round(part.at.y() + bottom);
                area.emplace_back(part.at.x() + left, first, std::max(right - left, 4.0), last - first);
            });
        }
    }
    return area;
}

void LaidText::draw(QSGNode* below, QSGNode* above, QQuickItem* item, const ReplyStyle& style) const
{
    // Parts store a kind of ink, and its colour is looked up here, so new colours need another
    // drawing but no new layout.
    const auto colorOf = [&](Ink ink) {
        switch (ink) {
        case Ink::Muted: return style.muted;
        case Ink::Accent: return style.accent;
        case Ink::Keyword: return style.keyword;
        case Ink::String: return style.string;
        case Ink::Number: return style.number;
        default: return style.ink;
        }
    };
    SceneText scene(below, above, item);
    for (const QRectF& rule : rules_)
        scene.addRectangle(rule, style.border);

    for (const Part& part : parts_) {
        const bool isMixed = !part.isAscii() && hasRightToLeft(part.layout->text());
        // Carried from line to line without a restart, as lines and stretches both ascend. A
        // stretch that wraps therefore goes on in the next line.
        auto stretch = part.stretches.begin();
        for (int number = 0; number < part.layout->lineCount(); ++number) {
            const QTextLine line = part.layout->lineAt(number);
            const int end = line.textStart() + line.textLength();
            for (int place = line.textStart(); place < end;) {
                while (stretch != part.stretches.end() && stretch->to <= place)
                    ++stretch;
                const bool isInside = stretch != part.stretches.end() && stretch->from <= place;
                // The piece ends where the ink may change. In a line from 0 to 20 with a stretch
                // from 5 to 9, the pieces are 0–5, 5–9 and 9–20. Stretches that have ended were
                // skipped above, so each step moves forward.
                const int next = std::min(end, isInside ? stretch->to : stretch != part.stretches.end() ? stretch->from : end);
                const QColor color = colorOf(isInside ? stretch->ink : part.ink);
                scene.addGlyphs(part.at, line, place, next, color);
                if (isInside && stretch->looks & (monospace | struck))
                    eachSpan(line, place, next, isMixed, [&](double one, double other) {
                        QRectF area(part.at.x() + std::min(one, other), part.at.y() + line.y(), std::abs(other - one), line.height());
                        if (stretch->looks & monospace)
                            scene.addGround(area.adjusted(-codeGround, 0, codeGround, 1), style.codeGround, 4);
                        // Rounded to a whole pixel, so that the thin line stays sharp.
                        if (stretch->looks & struck)
                            scene.addRectangle({area.left(), std::round(area.top() + line.ascent() * 0.68), area.width(), 1}, color);
                    });
                place = next;
            }
        }
    }
}

} // namespace korvo::content
