// How a person selects in a reply, and opens its links: by mouse and by keys.

#include "content/views/ReplyText.h"

#include "content/views/Copying.h"

#include <QtCore/QTextBoundaryFinder>
#include <QtGui/QCursor>
#include <QtGui/QGuiApplication>
#include <QtGui/QStyleHints>

#include <algorithm>

namespace korvo::content {
namespace {

// The nearest boundary before or after a place, over the edges of blocks.
Place stepFrom(const Place& place, const Reply& reply, QTextBoundaryFinder::BoundaryType type, bool isForward)
{
    const std::string& text = reply.blocks()[place.block]->text;
    // At the edge of a block one step leads to the near edge of its neighbour. At the very
    // beginning or end of the reply the place comes back unchanged.
    if (isForward ? place.offset >= text.size() : place.offset == 0) {
        if (isForward)
            return place.block + 1 < reply.blocks().size() ? Place{place.block + 1, 0} : place;
        return place.block > 0 ? Place{place.block - 1, sizeOf(*reply.blocks()[place.block - 1])} : place;
    }
    // A word isn't longer than this, and all of a long text would take too long.
    constexpr std::size_t reach = 256;
    // Going back from 1000 looks at bytes 744 to 1000, going forward at 1000 to 1256, or less
    // where the text ends.
    std::size_t from = isForward || place.offset < reach ? (isForward ? place.offset : 0) : place.offset - reach;
    // Both ends are moved outwards to whole characters, since half of one would be decoded as a
    // replacement character and the count of bytes below would be off.
    while ((text[from] & 0xc0) == 0x80)
        --from;
    std::size_t to = isForward ? std::min<std::size_t>(place.offset + reach, text.size()) : place.offset;
    while (to < text.size() && (text[to] & 0xc0) == 0x80)
        ++to;
    const QString part = QString::fromUtf8(text.data() + from, static_cast<qsizetype>(to - from));
    QTextBoundaryFinder finder(type, part);
    finder.setPosition(isForward ? 0 : part.size());
    const qsizetype found = isForward ? finder.toNextBoundary() : finder.toPreviousBoundary();
    // Without a boundary in reach the step goes to the edge of what was looked at.
    if (found < 0)
        return {place.block, static_cast<std::uint32_t>(isForward ? to : from)};
    // The finder counts UTF-16 units, a Place counts bytes of UTF-8. So what lies before the
    // boundary is encoded again and measured: an "é" is one unit but adds two bytes.
    return {place.block, static_cast<std::uint32_t>(from + static_cast<std::size_t>(QStringView(part).left(found).toUtf8().size()))};
}

} // namespace

// The selection may belong to another reply, in which case nothing is marked here.
Range ReplyText::marked() const
{
    return selection_ && selection_->owner() == key_ ? selection_->range() : Range();
}

void ReplyText::selectAll()
{
    if (!selection_)
        setSelection(new TextSelection(this));
    // The anchor goes to the beginning and the caret to the end, so a later step with Shift moves
    // the end.
    anchor_ = {};
    caret_ = wholeOf(reply_).to;
    selection_->select(key_, reply_, wholeOf(reply_));
}

void ReplyText::copyBlock(int block) const
{
    // Numbers below 0 or past the last block are ignored.
    if (block >= 0 && static_cast<std::size_t>(block) < reply_.blocks().size())
        copyText(reply_.blocks()[static_cast<std::size_t>(block)]->text);
}

// Without a selection the whole reply is copied.
void ReplyText::copy() const
{
    const Range range = marked();
    copyText(textOf(range.isEmpty() ? wholeOf(reply_) : range, reply_));
}

// What one click, two or three take hold of at a place: nothing yet, a word, or a block. In code
// and tables the last is narrower than the whole block.
Range ReplyText::unitAt(const Place& place) const
{
    if (unit_ == Unit::Character || place.block >= reply_.blocks().size())
        return {place, place};
    const Block& block = *reply_.blocks()[place.block];
    if (unit_ == Unit::Word) {
        // A word is found by going to the next boundary and back from there: in "one two" a place
        // at 5 goes to 7, then to 4. At the end of the text there is no step forward, as it would
        // lead into the next block.
        const Place end = place.offset < block.text.size() ? stepFrom(place, reply_, QTextBoundaryFinder::Word, true) : place;
        // At offset 0, as in an empty block, a step back would lead into the block before.
        return {end.offset > 0 ? stepFrom(end, reply_, QTextBoundaryFinder::Word, false) : end, end};
    }
    if (block.kind != Block::Kind::Code && block.kind != Block::Kind::Table)
        return {{place.block, 0}, {place.block, sizeOf(block)}};
    // The search starts one byte before the place; at 0 there is none, and the subtraction would
    // wrap around.
    const std::size_t before = place.offset ? block.text.find_last_of("\n\t", place.offset - 1) : std::string::npos;
    // If nothing follows, this is npos, and the min() below turns it into the end of the text.
    const std::size_t after = block.text.find_first_of(block.kind == Block::Kind::Code ? "\n" : "\n\t", place.offset);
    return {{place.block, static_cast<std::uint32_t>(before == std::string::npos ? 0 : before + 1)},
            {place.block, static_cast<std::uint32_t>(std::min(after, block.text.size()))}};
}

// The anchor is a range, so the word or block first clicked stays selected whichever way the
// pointer goes: from an anchor 4 to 7, a drag back to a word 0 to 3 selects 0 to 7.
void ReplyText::selectTo(const Place& place)
{
    const Range unit = unitAt(place);
    caret_ = place;
    hasCaret_ = true;
    if (!selection_)
        setSelection(new TextSelection(this));
    selection_->select(key_, reply_, {std::min(anchor_.from, unit.from), std::max(anchor_.to, unit.to)});
}

// Links

ReplyText::Link ReplyText::linkAt(QPointF point)
{
    if (pieces_.empty())
        return {};
    const Piece& piece = pieceAt(point.y());
    const Run* run = piece.laid ? piece.laid->runAt(toText(piece, point)) : nullptr;
    if (!run || !(run->looks & link))
        return {};
    const auto& runs = piece.block->runs;
    // A Link holds the index of a run, not a pointer. The index is found by where the run begins,
    // so two runs of a block mustn't begin at the same byte.
    const auto same = std::ranges::find(runs, run->from, &Run::from);
    return {piece.index, static_cast<std::size_t>(same - runs.begin())};
}

QString ReplyText::addressOf(const Link& link) const
{
    if (!link)
        return {};
    const Block& block = *reply_.blocks()[link.block];
    return QString::fromStdString(block.addresses[block.runs[link.run].address]);
}

ReplyText::Link ReplyText::nextLink(bool isForward) const
{
    const Blocks& blocks = reply_.blocks();
    const auto count = static_cast<std::ptrdiff_t>(blocks.size());
    auto block = focused_ ? static_cast<std::ptrdiff_t>(focused_.block) : isForward ? 0 : count - 1;
    std::ptrdiff_t run = focused_ ? static_cast<std::ptrdiff_t>(focused_.run) + (isForward ? 1 : -1) : isForward ? 0 : PTRDIFF_MAX;
    // Going back, each earlier block is entered with PTRDIFF_MAX, which min() turns into the index
    // of its last run. A block without runs gives -1 and is passed over.
    for (; block >= 0 && block < count; block += isForward ? 1 : -1, run = isForward ? 0 : PTRDIFF_MAX) {
        const std::vector<Run>& runs = blocks[static_cast<std::size_t>(block)]->runs;
        for (run = std::min(run, std::ssize(runs) - 1); run >= 0 && run < std::ssize(runs); run += isForward ? 1 : -1)
            if (runs[static_cast<std::size_t>(run)].looks & link)
                return {static_cast<std::size_t>(block), static_cast<std::size_t>(run)};
    }
    return {};
}

void ReplyText::focusLink(const Link& link)
{
    focused_ = link;
    // Tells where the link is, as selecting does for a caret that has moved. An empty link just
    // takes the focus away.
    if (link)
        Q_EMIT selecting(topOf({static_cast<std::uint32_t>(link.block), reply_.blocks()[link.block]->runs[link.run].from}));
    update();
}

// Mouse and keys

void ReplyText::mousePressEvent(QMouseEvent* event)
{
    forceActiveFocus(Qt::MouseFocusReason);
    showsCaret_ = false;
    focused_ = {};
    // Returns before anything is selected, so the menu finds the selection as it was.
    if (event->button() == Qt::RightButton) {
        Q_EMIT menuRequested(event->position().x(), event->position().y());
        return;
    }
    const QStyleHints* hints = QGuiApplication::styleHints();
    const bool isNear = (event->position() - pressed_).manhattanLength() <= hints->mouseDoubleClickDistance();
    const bool isSoon = event->timestamp() - lastClick_ < static_cast<quint64>(hints->mouseDoubleClickInterval());
    // Counts presses that follow each other closely in place and time: 1, 2, 3, and then from 1
    // again.
    clicks_ = isNear && isSoon && clicks_ < 3 ? clicks_ + 1 : 1;
    lastClick_ = event->timestamp();
    pressed_ = event->position();
    // Has to be set before unitAt() and selectTo() below, which both go by it.
    unit_ = clicks_ == 1 ? Unit::Character : clicks_ == 2 ? Unit::Word : Unit::Block;
    const Place place = placeAt(event->position());
    if (event->modifiers() & Qt::ShiftModifier && !marked().isEmpty()) {
        const Range range = marked();
        // With Shift the end opposite the caret is held: for 10 to 40 with the caret at 10 the
        // anchor becomes 40. In all other cases it is the start.
        anchor_ = caret_ == range.from ? Range{range.to, range.to} : Range{range.from, range.from};
    } else {
        anchor_ = unitAt(place);
    }
    selectTo(place);
    pointer_ = event->scenePosition();
    setDragging(true);
}

void ReplyText::mouseDoubleClickEvent(QMouseEvent* event)
{
    mousePressEvent(event);
}

void ReplyText::mouseMoveEvent(QMouseEvent* event)
{
    if (!isDragging_)
        return;
    pointer_ = event->scenePosition();
    selectTo(placeAt(event->position()));
    Q_EMIT selecting(event->position().y());
}

void ReplyText::mouseReleaseEvent(QMouseEvent* event)
{
    if (!isDragging_)
        return;
    setDragging(false);
    // A link opens if nothing was selected between press and release, so dragging across one
    // doesn't open it.
    if (const Range range = marked(); !range.isEmpty())
        offerSelection(textOf(range, reply_));
    else if (const Link link = linkAt(event->position()))
        Q_EMIT linkActivated(addressOf(link));
}

void ReplyText::mouseUngrabEvent()
{
    // Something else has taken the mouse, so no release will come. The drag ends without opening a
    // link or offering the selection.
    setDragging(false);
}

void ReplyText::setDragging(bool isDragging)
{
    // Goes on only if the state changes, so a release followed by the loss of the grab is
    // announced once.
    if (std::exchange(isDragging_, isDragging) == isDragging)
        return;
    // Keeps a Flickable around the reply from taking the drag over to scroll.
    setKeepMouseGrab(isDragging);
    Q_EMIT draggedChanged();
}

void ReplyText::hoverMoveEvent(QHoverEvent* event)
{
    const Link link = linkAt(event->position());
    // The pointer sends many moves over one link; only a change of link is worth a repaint and a
    // signal.
    if (link == hovered_)
        return;
    hovered_ = link;
    hoveredLink_ = addressOf(link);
    setCursor(link ? Qt::PointingHandCursor : Qt::IBeamCursor);
    update();
    Q_EMIT hoveredLinkChanged();
}

void ReplyText::hoverLeaveEvent(QHoverEvent*)
{
    if (!std::exchange(hovered_, {}))
        return;
    hoveredLink_.clear();
    update();
    Q_EMIT hoveredLinkChanged();
}

void ReplyText::wheelEvent(QWheelEvent* event)
{
    // Touchpads report pixels. A wheel reports angles, and one usual notch of 120 becomes 60
    // pixels.
    const QPoint turned = event->pixelDelta().isNull() ? event->angleDelta() / 2 : event->pixelDelta();
    const int turn = event->modifiers() & Qt::ShiftModifier && turned.x() == 0 ? turned.y() : turned.x();
    // Ignored first, so that a turn up or down, or one over a piece without sideways room, goes on
    // to whatever scrolls the reply.
    event->ignore();
    if (turn == 0 || pieces_.empty())
        return;
    const Piece& piece = pieceAt(event->position().y());
    const double most = sidewaysRoom(piece);
    if (most == 0)
        return;
    event->accept();
    Code& code = codeOf(piece);
    // Stays between 0 and the room there is: a turn of 60 takes 100 to 40, and another takes it to
    // 0.
    code.moved = std::clamp(code.moved - turn, 0.0, most);
    // A table is laid out for the place it was moved to. Once it is more than half of `sideways`
    // away from there, it is laid out again; smaller moves just shift its nodes.
    if (piece.block->kind == Block::Kind::Table && std::abs(code.moved - code.laidAt) > sideways / 2) {
        code.laidAt = code.moved;
        layOutAnew(*piece.block);
    }
    update();
}

void ReplyText::focusInEvent(QFocusEvent* event)
{
    // The caret shows for those who came by Tab. A click gives the focus too, but for another
    // reason.
    showsCaret_ = event->reason() == Qt::TabFocusReason || event->reason() == Qt::BacktabFocusReason;
    if (showsCaret_ && !hasCaret_ && !pieces_.empty()) {
        // A first caret goes to the top of what is in view, not to the beginning of a reply that
        // may be scrolled far down.
        caret_ = placeAt({0, std::max(viewTop_, 0.0)});
        hasCaret_ = true;
    }
    update();
}

void ReplyText::focusOutEvent(QFocusEvent*)
{
    showsCaret_ = false;
    focused_ = {};
    update();
}

void ReplyText::keyPressEvent(QKeyEvent* event)
{
    // Accepted in advance, since most branches return early; the last line takes it back for a key
    // that nothing here used.
    event->accept();
    if (event->matches(QKeySequence::Copy) && !marked().isEmpty())
        return selection_->copy();
    if (event->matches(QKeySequence::SelectAll))
        return selectAll();
    if (event->key() == Qt::Key_Escape && !marked().isEmpty())
        return selection_->clear();
    if ((event->key() == Qt::Key_Return || event->key() == Qt::Key_Enter) && focused_)
        return Q_EMIT linkActivated(addressOf(focused_));
    if (event->key() == Qt::Key_Menu || (event->key() == Qt::Key_F10 && event->modifiers() & Qt::ShiftModifier)) {
        const QRectF caret = caretAt(caret_);
        return Q_EMIT menuRequested(caret.left(), caret.bottom());
    }
    if (event->key() == Qt::Key_Tab || event->key() == Qt::Key_Backtab)
        if (const Link link = nextLink(event->key() == Qt::Key_Tab))
            return focusLink(link);
    if (!moveCaret(event))
        event->ignore();
}

// With Shift the end of the selection goes there. Without, only who came by keyboard walks through the text: for others these
// keys scroll.
bool ReplyText::moveCaret(QKeyEvent* event)
{
    using Key = QKeySequence;
    enum class Step : std::uint8_t { Character, Word, Line, EndOfLine, End };
    struct Move {
        Key::StandardKey select, walk;
        Step step;
        bool isForward;
    };
    static constexpr Move moves[] = {
        {Key::SelectNextChar, Key::MoveToNextChar, Step::Character, true},
        {Key::SelectPreviousChar, Key::MoveToPreviousChar, Step::Character, false},
        {Key::SelectNextWord, Key::MoveToNextWord, Step::Word, true},
        {Key::SelectPreviousWord, Key::MoveToPreviousWord, Step::Word, false},
        {Key::SelectNextLine, Key::MoveToNextLine, Step::Line, true},
        {Key::SelectPreviousLine, Key::MoveToPreviousLine, Step::Line, false},
        {Key::SelectEndOfLine, Key::MoveToEndOfLine, Step::EndOfLine, true},
        {Key::SelectStartOfLine, Key::MoveToStartOfLine, Step::EndOfLine, false},
        {Key::SelectEndOfDocument, Key::MoveToEndOfDocument, Step::End, true},
        {Key::SelectStartOfDocument, Key::MoveToStartOfDocument, Step::End, false},
    };
    const auto move = std::ranges::find_if(moves, [&](const Move& one) {
        // Keys with Shift work for everybody, the plain ones just while the caret shows.
        return event->matches(one.select) || (showsCaret_ && event->matches(one.walk));
    });
    if (move == std::end(moves) || pieces_.empty())
        return false;
    if (!hasCaret_)
        caret_ = placeAt({0, std::max(viewTop_, 0.0)});

    const bool isForward = move->isForward;
    Place place = caret_;
    switch (move->step) {
    case Step::Character: place = stepFrom(caret_, reply_, QTextBoundaryFinder::Grapheme, isForward); break;
    case Step::Word: place = stepFrom(caret_, reply_, QTextBoundaryFinder::Word, isForward); break;
    case Step::Line: {
        const QRectF caret = caretAt(caret_);
        // Half a line at a time, so that no line is jumped over.
        const double half = isForward ? style_->line() / 2 : -style_->line() / 2;
        double y = caret.center().y();
        // Goes on until the caret would stand at another height. With a line of 20 and a center at
        // 110 it tries 120, then 130, and so on across a gap. Past the top or bottom of the reply
        // it stops, even if no other line was found.
        do { // over gaps
            y += half;
            place = placeAt({caret.center().x(), y});
        } while (caretAt(place).top() == caret.top() && y > 0 && y < implicitHeight());
        break;
    }
    case Step::EndOfLine: {
        Piece& piece = pieceOf(caret_);
        // A diff has no lines here to ask for, so the step goes to the beginning or end of its
        // whole block.
        if (isDiffCard(*piece.block))
            place.offset = isForward ? sizeOf(*piece.block) : 0;
        else
            place.offset = isForward ? laidOut(piece).lineEnd(caret_.offset) : laidOut(piece).lineStart(caret_.offset);
        break;
    }
    case Step::End: place = isForward ? wholeOf(reply_).to : Place(); break;
    }
    // After a double click the unit may still be a word, and selectTo() would widen a step of one
    // character to it.
    unit_ = Unit::Character;
    // Without Shift the anchor goes along, which leaves an empty selection. With Shift it stays,
    // or, if nothing is marked yet, starts where the caret was before this step.
    if (!event->matches(move->select))
        anchor_ = {place, place};
    else if (marked().isEmpty())
        anchor_ = {caret_, caret_};
    selectTo(place);
    Q_EMIT selecting(topOf(place));
    return true;
}

} // namespace korvo::content
