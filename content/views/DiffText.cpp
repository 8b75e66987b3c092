/*
 * Shows a diff as a scrolling item that lays out and draws only what is near the view. A text is
 * read into a `Diff`, at once or on another thread, `arrange` cuts it into `DiffPart`s with fixed
 * places, `updatePolish` lays out those in sight, and `updatePaintNode` draws and moves them.
 * Scene nodes may be deleted only in that last step, so the others put them into `dropped_`.
 * Scrolling changes `contentY_` and leaves the parts as they are.
 */
#include "content/views/DiffText.h"

#include "content/diff/SpokenLine.h"
#include "content/views/Copying.h"
#include "content/views/LaidText.h"
#include "content/views/PieceNode.h"
#include "content/views/SceneText.h"
#include "content/views/WheelTurn.h"
#include "localization/texts/content.h"

#include <QtCore/QCoreApplication>
#include <QtCore/QThreadPool>
#include <QtGui/QMatrix4x4>

#include <algorithm>
#include <cmath>

namespace korvo::content {
namespace {

// The unit that is laid out, drawn and dropped at once: a hunk of 100 lines makes six parts of 16
// and one of 4.
constexpr std::size_t linesInPart = 16;
constexpr std::size_t longestLine = 2000; // characters shown of one
constexpr qsizetype readAtOnce = 32 * 1024;
constexpr double edge = 12, gap = 8, headerPadding = 4;

// Counts the bytes that begin a UTF-8 character, which are all but those of the form 10xxxxxx. The
// loop stops just after the first byte of character 2001, and `end - 1` cuts before it, so no
// character is split.
std::string_view shownPart(std::string_view text)
{
    std::size_t end = 0, characters = 0;
    while (end < text.size() && characters <= longestLine)
        characters += (text[end++] & 0xc0) != 0x80;
    return characters <= longestLine ? text : text.substr(0, end - 1);
}

QString toText(std::string_view text) { return QString::fromUtf8(text.data(), static_cast<qsizetype>(text.size())); }

} // namespace

// The header of a hunk, or some of its lines.
class DiffPart {
public:
    double top = 0, height = 0;
    std::size_t hunk = 0;
    std::size_t first = 0, count = 0; // lines; none: the header
    bool showsFile = false;
    // Belongs to the scene once it is appended. Dropping a part must hand the node on, as nothing
    // here deletes it.
    QSGNode* node = nullptr;

    double width() const { return code_ ? code_->contentWidth() : 0; }

    // Does nothing if the part is laid out already, so it may be called on each pass. The words
    // and the numbers become two separate texts with one row per line and the same line height,
    // which is what keeps them side by side.
    void layOut(const Diff& diff, const ReplyStyle& style)
    {
        if (code_ || header_)
            return;
        if (count == 0)
            return layOutHeader(diff.hunks[hunk], style);

        auto block = std::make_shared<Block>();
        block->kind = Block::Kind::Code;
        std::vector<CodeToken> tokens;
        QString numbers;
        const int digits = diff.hasNumbers() ? diff.numberDigits() : 0;
        for (std::size_t at = first; at < first + count; ++at) {
            const DiffLine& line = diff.lines[at];
            const std::string_view text = shownPart(line.text);
            // Tokens count from the start of their line, the block from the start of its text: a
            // token at 2 to 5 in a line that begins at 40 becomes 42 to 45.
            const auto from = static_cast<std::uint32_t>(block->text.size());
            for (const CodeToken& token : codeTokens(text, "any"))
                tokens.push_back({from + token.from, from + token.to, token.kind});
            block->text += text;
            block->text += text.size() < line.text.size() ? " …\n" : "\n";
            // A line that doesn't exist on one side has the number 0 and gets blanks of the same
            // width, so the columns stay straight: with three digits, 7 becomes "  7".
            const auto number = [&](std::int64_t value) { return (value ? QString::number(value) : QString()).rightJustified(digits); };
            if (diff.hasOldLines())
                numbers += number(line.oldLine) + ' ';
            if (digits)
                numbers += number(line.newLine) + ' ';
            numbers += line.kind == DiffLine::Kind::Added ? u'+' : line.kind == DiffLine::Kind::Removed ? u'\u2212' : u' ';
            numbers += QChar::LineSeparator;
            kinds_.push_back(line.kind);
        }
        // The last line end goes from both texts. Left in, it would add an empty row to the
        // numbers, for which `kinds_` has no entry when `draw` looks it up.
        block->text.pop_back();
        numbers.chop(1);
        const Cell whole{0, static_cast<std::uint32_t>(block->text.size())};
        code_ = std::make_unique<LaidText>(block, whole, endless, style, tokens);
        numbers_ = std::make_unique<QTextLayout>(numbers, style.codeFont());
        breakLines(*numbers_, endless, style.codeLine(), Qt::AlignLeft, Qt::LeftToRight);
        gutter_ = widthOf(*numbers_);
    }

    // Frees the layouts but not the node, which the caller has to have put into `dropped_`.
    // `layOut` can build them again at any time.
    void drop() { code_.reset(), numbers_.reset(), header_.reset(), kinds_.clear(); }

    // Needs `layOut` first. The caller appends the new node to the scene and places it.
    void draw(QQuickItem* item, const ReplyStyle& style)
    {
        node = newLayer();
        if (header_)
            return drawHeader(item, style);
        // Neighbouring lines of one kind share a rectangle: added, added, removed gives one of two
        // rows and one of a single row. Unchanged lines get none.
        for (std::size_t at = 0, end = 0; at < count; at = end) {
            while (end < count && kinds_[end] == kinds_[at])
                ++end;
            const QColor& ground = kinds_[at] == DiffLine::Kind::Added ? style.addedGround : style.removedGround;
            if (kinds_[at] == DiffLine::Kind::Added || kinds_[at] == DiffLine::Kind::Removed)
                addRectangle(node, item, {0, at * style.codeLine(), item->width(), (end - at) * style.codeLine()}, ground);
        }
        {
            SceneText scene(node, node, item);
            for (int line = 0; line < numbers_->lineCount(); ++line) {
                const QTextLine numbers = numbers_->lineAt(line);
                const DiffLine::Kind kind = kinds_[static_cast<std::size_t>(line)];
                scene.addGlyphs({edge, 0}, numbers, numbers.textStart(), numbers.textStart() + numbers.textLength(),
                                kind == DiffLine::Kind::Added     ? style.added
                                    : kind == DiffLine::Kind::Removed ? style.removed
                                                                      : style.muted);
            }
        }
        const double left = edge + gutter_ + gap;
        const QRectF window(0, 0, std::max(item->width() - left, 1.0), height);
        // Owned by `node` from the append on, so this pointer is good only as long as that node
        // is.
        words_ = new PieceNode(&window);
        code_->draw(words_->below(), words_->above(), item, style);
        node->appendChildNode(words_);
    }

    // The whole part moves up and down, but only the words move sideways, so the numbers and the
    // coloured ground stay where they are.
    void place(double y, double moved)
    {
        QMatrix4x4 matrix;
        matrix.translate(0, static_cast<float>(y));
        static_cast<QSGTransformNode*>(node)->setMatrix(matrix);
        if (count > 0)
            words_->place({edge + gutter_ + gap, 0}, moved);
    }

private:
    void layOutHeader(const Hunk& hunkToShow, const ReplyStyle& style)
    {
        const QString file = showsFile ? toText(hunkToShow.file) : QString();
        const QString range = toText(hunkToShow.range), context = toText(shownPart(hunkToShow.context));
        fileLength_ = static_cast<int>(file.size());
        rangeLength_ = static_cast<int>(range.size());
        QString text = file;
        if (!file.isEmpty() && !range.isEmpty())
            text += QChar::LineSeparator;
        // For a file name of 5 characters and a separator the range starts at 6, without a file at
        // 0. `drawHeader` tells the two rows apart by this.
        rangeStart_ = static_cast<int>(text.size());
        header_ = std::make_unique<QTextLayout>(text + range + "  " + context, style.codeFont());
        if (showsFile) {
            QFont strongFace = style.codeFont();
            strongFace.setWeight(QFont::DemiBold);
            QTextCharFormat format;
            format.setFont(strongFace);
            header_->setFormats({{0, fileLength_, format}});
        }
        breakLines(*header_, endless, style.codeLine(), Qt::AlignLeft, Qt::LeftToRight);
    }

    void drawHeader(QQuickItem* item, const ReplyStyle& style)
    {
        addRectangle(node, item, {0, 0, item->width(), height}, style.hunkGround);
        SceneText scene(node, node, item);
        for (int number = 0; number < header_->lineCount(); ++number) {
            const QTextLine line = header_->lineAt(number);
            const int start = line.textStart(), end = start + line.textLength();
            // In the file's row `range` equals `start`, so the muted stretch is empty and the
            // whole row is drawn in ink. In the range's row the first `rangeLength_` characters
            // are muted and the context after them is in ink.
            const int range = start >= rangeStart_ ? start + rangeLength_ : start;
            scene.addGlyphs({edge, headerPadding}, line, start, range, style.muted);
            scene.addGlyphs({edge, headerPadding}, line, range, end, style.ink);
        }
    }

    std::unique_ptr<LaidText> code_;
    std::unique_ptr<QTextLayout> numbers_, header_;
    std::vector<DiffLine::Kind> kinds_;
    double gutter_ = 0;
    int fileLength_ = 0, rangeStart_ = 0, rangeLength_ = 0;
    PieceNode* words_ = nullptr;
};

DiffText::DiffText(QQuickItem* parent) : QQuickItem(parent)
{
    // Without this flag Qt Quick never calls `updatePaintNode`.
    setFlag(ItemHasContents);
    setClip(true);
    setActiveFocusOnTab(true);
    announce(*this);
}

// Defined here because `parts_` owns `DiffPart`s, and that class is complete only in this file.
DiffText::~DiffText() = default;

void DiffText::setText(const QString& text)
{
    if (text == text_)
        return;
    text_ = text;
    Q_EMIT textChanged();
    // Short texts are read within this call, so the diff is there when it returns. For longer ones
    // the old diff stays in view until the new one is ready.
    if (text.size() <= readAtOnce)
        return take(Diff::read(text.toStdString()));
    QThreadPool::globalInstance()->start([text, self = QPointer(this)] {
        auto diff = Diff::read(text.toStdString());
        // The result goes back to the application's thread before the item is touched. By then the
        // item may be gone or have another text, and such a result is thrown away.
        QMetaObject::invokeMethod(qApp, [text, self, diff] {
            if (self && self->text_ == text)
                self->take(diff);
        });
    });
}

void DiffText::take(std::shared_ptr<const Diff> diff)
{
    diff_ = std::move(diff);
    // `arrange` skips its work while the measures are the same, so a new diff has to reset them.
    measures_ = 0;
    if (style_)
        arrange();
    polish();
}

void DiffText::setStyle(ReplyStyle* style)
{
    if (style == style_)
        return;
    if (style_)
        style_->disconnect(this);
    style_ = style;
    if (style)
        connect(style, &ReplyStyle::changed, this, [this] {
            // The nodes were drawn with the old colours. `arrange` itself does something only if
            // the measures changed too, so a mere change of colours keeps the parts.
            isRepainted_ = true;
            arrange();
            polish();
        });
    arrange();
    polish();
    Q_EMIT styleChanged();
}

QStringList DiffText::files() const
{
    QStringList files;
    if (diff_)
        for (const std::string_view file : diff_->files)
            files.push_back(toText(file));
    return files;
}

// Gives each part its place. Lines don't wrap, so all heights are known.
void DiffText::arrange()
{
    if (!diff_ || !style_ || measures_ == style_->measures())
        return;
    measures_ = style_->measures();
    // The nodes may still be in use by the render thread, so they are only noted here, and
    // `updatePaintNode` deletes them.
    for (const auto& part : parts_)
        if (part->node)
            dropped_.push_back(part->node);
    parts_.clear();
    double top = 0;
    const auto add = [&](std::size_t hunk, double height) -> DiffPart& {
        DiffPart& part = *parts_.emplace_back(std::make_unique<DiffPart>());
        part.hunk = hunk;
        part.top = top;
        part.height = height;
        top += height;
        return part;
    };
    for (std::size_t index = 0; index < diff_->hunks.size(); ++index) {
        // The file is named only if there are several, and only above its first hunk.
        const Hunk& hunk = diff_->hunks[index];
        const bool showsFile = diff_->files.size() > 1 && !hunk.file.empty()
            && (index == 0 || diff_->hunks[index - 1].file != hunk.file);
        // One row for the file and one for the range, as far as they exist, plus the padding: with
        // both and rows of 18 that is 2 * 18 + 2 * 4 = 44. `count` stays 0, which marks the part
        // as a header.
        if (showsFile || !hunk.range.empty())
            add(index, (showsFile + !hunk.range.empty()) * style_->codeLine() + 2 * headerPadding).showsFile = showsFile;
        for (std::size_t line = 0; line < hunk.count; line += linesInPart) {
            const std::size_t count = std::min(linesInPart, hunk.count - line);
            DiffPart& part = add(index, static_cast<double>(count) * style_->codeLine());
            part.first = hunk.first + line;
            part.count = count;
        }
    }
    contentHeight_ = top;
    // Grows again in `updatePolish` as lines come into sight, since widths are known only after
    // the layout.
    longestLine_ = 0;
    setImplicitHeight(top);
    // The new content may be shorter than the old, so the position is clamped again.
    setContentY(contentY_);
    Q_EMIT readingChanged();
}

void DiffText::setContentY(double y)
{
    // Content 1000 high in an item of 540 scrolls to 460 at most; content that fits stays at 0.
    y = std::clamp(y, 0.0, std::max(0.0, contentHeight_ - height()));
    if (y == contentY_)
        return;
    contentY_ = y;
    polish();
    Q_EMIT contentYChanged();
}

// One entry for each line and one for each header, as far as its top edge is in view. The position
// in this list is the number that `part` takes, so it changes with scrolling.
std::vector<std::pair<const DiffPart*, std::size_t>> DiffText::inSight() const
{
    std::vector<std::pair<const DiffPart*, std::size_t>> seen;
    for (const auto& part : parts_)
        for (std::size_t line = 0; line < std::max<std::size_t>(part->count, 1); ++line) {
            const double top = part->top + static_cast<double>(line) * style_->codeLine() - contentY_;
            if (top >= 0 && top < height())
                seen.emplace_back(part.get(), line);
        }
    return seen;
}

int DiffText::partCount() const { return static_cast<int>(inSight().size()); }

// `number` has to be below the current `partCount()`; it isn't checked here.
SpokenParts::Part DiffText::part(int number) const
{
    const auto [part, line] = inSight()[static_cast<std::size_t>(number)];
    const double top = part->top + static_cast<double>(line) * style_->codeLine() - contentY_;
    const QRectF area(0, top, width(), part->count ? style_->codeLine() : part->height);
    if (part->count)
        return {QString::fromStdString(spoken(diff_->lines[part->first + line])), area};
    const Hunk& hunk = diff_->hunks[part->hunk];
    QStringList words;
    for (const std::string_view text : {part->showsFile ? hunk.file : std::string_view(), hunk.range, hunk.context})
        if (!text.empty())
            words.push_back(toText(text));
    return {words.join(' '), area, true};
}

QString DiffText::spokenName() const
{
    return QString::fromStdString(texts::linesChanged(std::to_string(added()), std::to_string(removed())));
}

void DiffText::copy() const
{
    if (diff_)
        copyText(diff_->patch());
}

void DiffText::geometryChange(const QRectF& now, const QRectF& before)
{
    QQuickItem::geometryChange(now, before);
    // The coloured grounds are as wide as the item, so another width means drawing the parts anew.
    // Another height only changes how far it scrolls.
    if (now.width() != before.width())
        isRepainted_ = true;
    setContentY(contentY_);
    polish();
}

void DiffText::itemChange(ItemChange change, const ItemChangeData& data)
{
    QQuickItem::itemChange(change, data);
    // Asked for on entering the window, because a turn of the wheel that begins outside this item
    // sends no event here.
    if (change == ItemSceneChange && data.window)
        WheelTurn::of(*data.window);
}

void DiffText::updatePolish()
{
    if (!style_ || !diff_)
        return;
    for (const auto& part : parts_) {
        // Parts are laid out when in sight but dropped only beyond one more height on either side,
        // so small moves back and forth don't rebuild them. At position 1000 and height 500, that
        // is 1000 to 1500 for the layout and 500 to 2000 for keeping.
        const bool isNear = part->top + part->height > contentY_ - height() && part->top < contentY_ + 2 * height();
        if (part->top + part->height > contentY_ && part->top < contentY_ + height()) {
            part->layOut(*diff_, *style_);
            longestLine_ = std::max(longestLine_, part->width());
        } else if (!isNear && part->node) {
            dropped_.push_back(std::exchange(part->node, nullptr));
            part->drop();
        }
    }
    update();
}

QSGNode* DiffText::updatePaintNode(QSGNode* before, UpdatePaintNodeData*)
{
    // Without an old root the scene has already deleted all nodes of this item. The pointers left
    // over must be forgotten, not deleted a second time, so this comes before the loop below.
    if (!before) {
        dropped_.clear();
        for (const auto& part : parts_)
            part->node = nullptr;
    }
    for (QSGNode* node : std::exchange(dropped_, {}))
        delete node;
    if (!style_ || !diff_)
        return before;
    QSGNode* root = before ? before : newLayer();
    if (!before) {
        root->appendChildNode(newLayer()); // lines
        root->appendChildNode(newLayer()); // headers, over them
    }
    const bool isRepainted = std::exchange(isRepainted_, false);
    for (std::size_t at = 0; at < parts_.size(); ++at) {
        DiffPart& part = *parts_[at];
        // Deleting a node also takes it out of its layer; the null makes the code below draw it
        // again.
        if (part.node && isRepainted) {
            delete part.node;
            part.node = nullptr;
        }
        const bool isHeader = part.count == 0;
        double y = part.top - contentY_;
        if (isHeader && y < 0) { // it stays in sight until the next hunk pushes it out
            // With a header 26 high and the next hunk 10 below the top edge, `end` is 10 and the
            // header goes to 10 - 26 = -16, so its last 10 rows of pixels still show.
            std::size_t next = at + 1;
            while (next < parts_.size() && parts_[next]->hunk == part.hunk)
                ++next;
            const double end = (next < parts_.size() ? parts_[next]->top : contentHeight_) - contentY_;
            if (end > 0) {
                // Its own place is above the view, so `updatePolish` may have dropped it or never
                // laid it out.
                part.layOut(*diff_, *style_);
                y = std::min(0.0, end - part.height);
            }
        }
        // A node that is kept out of sight still has to move, or it would go on showing at its old
        // place.
        if (y + part.height <= 0 || y >= height()) {
            if (part.node)
                part.place(y, moved_);
            continue;
        }
        if (!part.node) {
            // Parts in sight were laid out in `updatePolish`, and headers that stick just above,
            // so `draw` finds its texts.
            part.draw(this, *style_);
            (isHeader ? root->lastChild() : root->firstChild())->appendChildNode(part.node);
        }
        part.place(y, moved_);
    }
    return root;
}

void DiffText::wheelEvent(QWheelEvent* event)
{
    // Touchpads give pixels, which are taken as they are. A wheel gives an angle, and its usual
    // step of 120 becomes 60 pixels.
    const QPointF turned = event->pixelDelta().isNull() ? QPointF(event->angleDelta()) / 2 : QPointF(event->pixelDelta());
    const bool isSideways = std::abs(turned.x()) > std::abs(turned.y()) || event->modifiers() & Qt::ShiftModifier;
    if (isSideways) {
        // With Shift held a plain wheel still reports its turn as vertical, so that value is used
        // sideways.
        const double by = turned.x() != 0 ? turned.x() : turned.y();
        // With a longest line of 1000 and a width of 600 the words move by up to 520. If there is
        // no room to move, the event isn't accepted and passes on to what lies behind.
        const double moved = std::clamp(moved_ - by, 0.0, std::max(0.0, longestLine_ + 120 - width()));
        event->setAccepted(longestLine_ + 120 > width());
        moved_ = moved;
        return update();
    }
    const double most = contentHeight_ - height();
    // At either end of the diff this is false for a turn further that way; the window's
    // `WheelTurn` then decides whether the event is still this item's.
    const bool canScroll = most > 0.5 && (turned.y() > 0 ? contentY_ > 0 : contentY_ < most);
    event->setAccepted(WheelTurn::of(*window()).take(*this, canScroll));
    if (event->isAccepted())
        setContentY(contentY_ - turned.y());
}

void DiffText::keyPressEvent(QKeyEvent* event)
{
    // A page is two lines less than the height, so that these stay in sight as a link to what was
    // read before.
    const double before = contentY_, page = height() - 2 * style_->codeLine();
    if (event->matches(QKeySequence::Copy))
        return copy();
    switch (event->key()) {
    case Qt::Key_Down: setContentY(contentY_ + 2 * style_->codeLine()); break;
    case Qt::Key_Up: setContentY(contentY_ - 2 * style_->codeLine()); break;
    case Qt::Key_PageDown: setContentY(contentY_ + page); break;
    case Qt::Key_PageUp: setContentY(contentY_ - page); break;
    case Qt::Key_Home: setContentY(0); break;
    // Too far on purpose: `setContentY` clamps it to the last position.
    case Qt::Key_End: setContentY(contentHeight_); break;
    default: break;
    }
    // A key that moved nothing is passed on, so at the end of the diff the view around it can use
    // it.
    event->setAccepted(contentY_ != before);
}

} // namespace korvo::content
