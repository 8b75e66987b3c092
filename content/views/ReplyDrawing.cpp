// How a reply comes into the scene graph: a node for each piece in sight, and what reaches over several of them.

#include "content/views/ReplyText.h"

#include "content/views/PieceNode.h"
#include "content/views/SceneText.h"

namespace korvo::content {
namespace {

constexpr double cardRadius = 8, cursorWidth = 5, quoteRule = 2;

} // namespace

// Keeps a root with three layers, drawn in the order they are appended. The cards and the cursor
// are built anew each time, while the node of a piece stays until it is dropped or repainted. Qt
// calls this while the window's thread waits, so the pieces can be read and changed here.
QSGNode* ReplyText::updatePaintNode(QSGNode* before, UpdatePaintNodeData*)
{
    // Has to come before the loop below, which would otherwise delete nodes that are already gone.
    if (!before) { // whatever there was went with it
        dropped_.clear();
        for (Piece& piece : pieces_)
            piece.node = nullptr;
    }
    // Scene graph nodes may be deleted here, not at the moment their piece goes, so they are
    // collected in dropped_ until now. Deleting a node also takes it out of its parent.
    for (QSGNode* node : std::exchange(dropped_, {}))
        delete node;
    if (!style_ || laidWidth_ <= 0)
        return before;

    QSGNode* root = before ? before : newLayer();
    if (!before) {
        root->appendChildNode(newLayer()); // the cards of code
        root->appendChildNode(newLayer()); // pieces
        root->appendChildNode(newLayer()); // the cursor
    }
    QSGNode *cards = root->firstChild(), *pieces = cards->nextSibling(), *cursor = pieces->nextSibling();
    PieceNode::clear(cards);
    paintCards(cards);

    const Range range = marked();
    // Taken after the early return above, so a repaint asked for while there is no style or width
    // isn't lost.
    const bool isRepainted = std::exchange(isRepainted_, false);
    for (Piece& piece : pieces_) {
        if (piece.node && isRepainted) {
            delete piece.node;
            piece.node = nullptr;
        }
        // A piece that has a node is still placed when it is out of view; one without gets it when
        // it comes into view. With a view from 1600 to 2400, a piece from 900 to 1500 is passed
        // over.
        if (!piece.laid || (!piece.node && (piece.bottom() < viewTop_ || piece.top > viewBottom_)))
            continue;
        if (!piece.node) {
            const bool canMove = piece.block->kind == Block::Kind::Code || piece.block->kind == Block::Kind::Table;
            const QRectF window(0, 0, width() - 2 * piece.inset().x(), piece.height);
            piece.node = new PieceNode(canMove ? &window : nullptr);
            const auto picture = pictures_.find(piece.block.get());
            // Three cases: without a known picture the text is drawn; with a size but no image
            // nothing is, and the place stays free; with an image, the image is.
            if (picture == pictures_.end() || picture->second.size.isEmpty())
                piece.laid->draw(piece.node->below(), piece.node->above(), this, *style_);
            else if (!picture->second.image.isNull())
                addImage(piece.node->above(), this, picture->second.image, pixelsOf(*this));
            piece.isMarked = false;
            pieces->appendChildNode(piece.node);
        }
        piece.node->place(piece.inset() + QPointF(0, piece.top), movedOf(piece));
        paintMarks(piece, range);
    }

    PieceNode::clear(cursor);
    paintEnds(cursor);
    // A focused link has its own mark, so the caret isn't drawn along with it.
    if (showsCaret_ && !focused_ && !pieces_.empty() && pieceOf(caret_).laid) {
        const QRectF caret = caretAt(caret_);
        addRectangle(cursor, this, {caret.left() - 0.5, caret.top(), 1.5, caret.height()}, style_->accent);
    }
    if (isGrowing_ && !pieces_.empty() && pieces_.back().laid) {
        const Piece& last = pieces_.back();
        // The layout counts from where its text begins, so the inset, the sideways move and the
        // top of the piece are added to get the item's coordinates.
        const QRectF end = last.laid->caretAt(last.part.to).translated(last.inset() + QPointF(-movedOf(last), last.top));
        addRectangle(cursor, this, {end.left() + 1, end.top() + 1, cursorWidth, end.height() - 1}, style_->accent);
    }
    return root;
}

void ReplyText::paintMarks(Piece& piece, const Range& range)
{
    // A link can reach over a cut between pieces, so each marks its own share: a run from 4000 to
    // 4200 cut at 4096 gives 4000 to 4096 here and 4096 to 4200 in the next.
    const auto areaOfRun = [&](const Link& link) {
        const Run& run = piece.block->runs[link.run];
        return piece.laid->areaOf({std::max(run.from, piece.part.from), std::min(run.to, piece.part.to)});
    };
    const Cell part = partOf(range, reply_, piece.index);
    const Cell shown{std::max(part.from, piece.part.from), std::min(part.to, piece.part.to)};
    // A block without any text has no bytes in `shown`, but counts as marked when it lies between
    // the ends of the selection.
    const bool isInside = !range.isEmpty() && piece.index > range.from.block && piece.index < range.to.block;
    // Clears just what an earlier call has put there, so a piece without marks leaves its nodes
    // untouched.
    if (piece.isMarked)
        piece.node->clearMarks();
    piece.isMarked = shown.from < shown.to || isInside;
    if (piece.isMarked)
        for (const QRectF& area : piece.laid->areaOf(shown))
            addRectangle(piece.node->marks(), this, area, style_->selection);
    if (hovered_.block == piece.index)
        for (const QRectF& area : areaOfRun(hovered_))
            addRectangle(piece.node->marks(), this, {area.left(), area.bottom() - 4, area.width(), 1}, style_->accent);
    if (focused_.block == piece.index)
        for (const QRectF& area : areaOfRun(focused_))
            addRectangle(piece.node->marks(), this, area.adjusted(-2, 0, 2, 0), style_->selection, 4);
    // Links count too, or their line or box would stay after the pointer or the focus has gone.
    piece.isMarked |= hovered_.block == piece.index || focused_.block == piece.index;
}

// What reaches over several pieces: the ground of code, the rule beside a quote.
void ReplyText::paintCards(QSGNode* into)
{
    const auto isQuoted = [](const Piece& piece) { return piece.block->quote >= 0; };
    const auto isCard = [&](const Piece& piece) {
        return piece.block->kind == Block::Kind::Code && !isDiffCard(*piece.block);
    };
    // Cut to the view and a margin around it, so a very long block doesn't become a very tall
    // rectangle. What lies wholly outside is left out.
    const auto add = [&](std::size_t first, std::size_t last, double left, double width, const QColor& color, double radius) {
        const double top = std::max(pieces_[first].top, viewTop_ - aheadOfView);
        const double bottom = std::min(pieces_[last].bottom(), viewBottom_ + aheadOfView);
        if (top < bottom)
            addRectangle(into, this, {left, top, width, bottom - top}, color, radius);
    };
    for (std::size_t at = 0, last = 0; at < pieces_.size(); at = last + 1) {
        last = at;
        if (isCard(pieces_[at])) {
            // Relies on each block's pieces being present up to the one with isLast; without it
            // this would run past the end.
            while (!pieces_[last].isLast)
                ++last;
            add(at, last, 0, width(), style_->surface, cardRadius);
        } else if (isQuoted(pieces_[at])) {
            // Neighbours of the same depth share one rule, so it runs on through the gaps between
            // them. A card of code ends it, and goes without a rule itself.
            const int depth = pieces_[at].block->quote;
            while (last + 1 < pieces_.size() && pieces_[last + 1].block->quote == depth && !isCard(pieces_[last + 1]))
                ++last;
            add(at, last, indentOf(depth), quoteRule, style_->border, 0);
        }
    }
}

// Where code or a table goes on to the right, it fades out.
void ReplyText::paintEnds(QSGNode* into)
{
    constexpr double fade = 24;
    for (const Piece& piece : pieces_) {
        // A rest of a pixel or less counts as the end: with room for 200 and 199.5 moved there is
        // no fade.
        if (!piece.node || sidewaysRoom(piece) - movedOf(piece) <= 1)
            continue;
        const bool isCode = piece.block->kind == Block::Kind::Code;
        const double right = width() - piece.inset().x();
        addFade(into, this, {right - fade, piece.top + piece.inset().y(), fade, piece.height - piece.margins()},
                isCode ? style_->surface : style_->canvas);
    }
}

} // namespace korvo::content
