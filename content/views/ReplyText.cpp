/*
 * Shows a reply as a column of pieces, each a block or a part of one, and keeps layouts mainly for
 * those near the view. setReply() hands a new text to takeReply(), which carries over the layouts,
 * nodes and items that still fit, and then asks for a polish. updatePolish() notices a new width
 * or new measures, then runs layOutView() and updateItems() before it asks for painting. Other
 * pieces stand on estimated or earlier measured heights, so a changed height has to be followed by
 * place(), which moves what comes after. State that belongs to a whole block lies in codes_ and
 * pictures_, under the block's address.
 */
#include "content/views/ReplyText.h"

#include "content/views/CodeLabel.h"
#include "content/views/PieceNode.h"
#include "content/views/SceneText.h"
#include "localization/texts/content.h"

#include <QtCore/QDir>
#include <QtCore/QElapsedTimer>
#include <QtGui/QCursor>
#include <QtQml/QQmlEngine>

#include <algorithm>

namespace korvo::content {
namespace {

constexpr double toolsMargin = 8;
// In the item's own units; findPicture() multiplies it by pixelsOf() to get the width to read.
constexpr double widestPicture = 480;

// The same words in the same looks: a long block that grew keeps its first parts.
bool looksTheSame(const Piece& one, const Piece& other)
{
    if (one.part != other.part || one.isLast != other.isLast || one.isFirst != other.isFirst)
        return false;
    const Block &block = *one.block, &now = *other.block;
    if (block.kind != now.kind || block.depth != now.depth || block.quote != now.quote || block.label != now.label
        || block.kind == Block::Kind::Table)
        return false;
    // Runs count from the start of the block up to the last that begins before the part ends.
    // Those that begin later can differ, as they do when a text grows at its end.
    const auto runsOf = [&](const Block& from) {
        return std::ranges::subrange(from.runs.begin(), std::ranges::lower_bound(from.runs, one.part.to, {}, &Run::from));
    };
    return std::string_view(block.text).substr(one.part.from, one.part.to - one.part.from)
        == std::string_view(now.text).substr(one.part.from, one.part.to - one.part.from)
        && std::ranges::equal(runsOf(block), runsOf(now));
}

} // namespace

ReplyText::ReplyText(QQuickItem* parent) : QQuickItem(parent)
{
    // Without this flag Qt Quick doesn't ask the item for anything to paint.
    setFlag(ItemHasContents);
    setAcceptedMouseButtons(Qt::LeftButton | Qt::RightButton);
    setAcceptHoverEvents(true);
    setActiveFocusOnTab(true);
    setCursor(Qt::IBeamCursor);
    announce(*this);
}

ReplyText::~ReplyText() = default;

// What it shows

void ReplyText::setReply(const Reply& reply)
{
    if (reply == reply_)
        return;
    const Blocks& blocks = reply.blocks();
    // Has to run before reply_ is replaced, since it compares the old state of writing with the
    // new one. The caret survives only if its block still exists and is long enough for its
    // offset.
    hasCaret_ &= reply.isBeingWritten() == reply_.isBeingWritten() && caret_.block < blocks.size()
        && caret_.offset <= sizeOf(*blocks[caret_.block]); // in another text it means nothing
    reply_ = reply;
    hovered_ = focused_ = {};
    takeReply();
    if (selection_ && selection_->owner() == key_ && !selection_->isEmpty())
        selection_->follow(reply_);
    polish();
    Q_EMIT replyChanged();
}

void ReplyText::setMarkdown(const QString& markdown)
{
    // While the text grows, the new reply is built from the current one, so blocks that didn't
    // change can remain the same objects, which takeReply() recognises by address.
    setReply(isGrowing_ ? reply_.grown(markdown.toStdString()) : Reply::read(markdown.toStdString()));
    isFromMarkdown_ = true;
}

void ReplyText::setCode(const QString& code)
{
    setReply(Reply::ofCode(code.toStdString()));
}

void ReplyText::setGrowing(bool isGrowing)
{
    if (isGrowing == isGrowing_)
        return;
    isGrowing_ = isGrowing;
    // The end of growth changes the reply itself, but only one that came from Markdown has an
    // unfinished form to settle.
    if (!isGrowing && isFromMarkdown_)
        setReply(reply_.finished());
    update();
    Q_EMIT growingChanged();
}

void ReplyText::setStyle(ReplyStyle* style)
{
    if (style == style_)
        return;
    if (style_)
        style_->disconnect(this);
    style_ = style;
    if (style)
        connect(style, &ReplyStyle::changed, this, [this] {
            // A change of colours alone leaves measures() as it was, so updatePolish() keeps the
            // layouts. The flag records that the looks changed all the same.
            isRepainted_ = true;
            polish();
        });
    polish();
    Q_EMIT styleChanged();
}

void ReplyText::setViewTop(double top)
{
    if (top == viewTop_)
        return;
    viewTop_ = top;
    // pointer_ is kept in scene coordinates, so mapping it again after a scroll finds the words
    // that have come to lie below it.
    if (isDragging_) // the text moves below a pointer that rests
        selectTo(placeAt(mapFromScene(pointer_)));
    polish();
    Q_EMIT viewChanged();
}

void ReplyText::setViewBottom(double bottom)
{
    if (bottom == viewBottom_)
        return;
    viewBottom_ = bottom;
    polish();
    Q_EMIT viewChanged();
}

void ReplyText::setSelection(TextSelection* selection)
{
    if (selection == selection_)
        return;
    if (selection_)
        selection_->disconnect(this);
    selection_ = selection;
    // A selection changes no heights, so painting again is enough and no polish is needed.
    if (selection)
        connect(selection, &TextSelection::changed, this, &QQuickItem::update);
    update();
    Q_EMIT selectionChanged();
}

void ReplyText::setKey(const QString& key)
{
    if (key == key_)
        return;
    key_ = key;
    update();
    Q_EMIT keyChanged();
}

// Pieces

void ReplyText::takeReply()
{
    const Blocks& blocks = reply_.blocks();
    std::size_t kept = 0;
    // Compares addresses, not words. All pieces of a block share its index and address, so the
    // kept ones end at the end of a block and the loop below can go on with the next index.
    while (kept < pieces_.size() && pieces_[kept].index < blocks.size() && pieces_[kept].block == blocks[pieces_[kept].index])
        ++kept;
    std::vector<Piece> old(std::make_move_iterator(pieces_.begin() + static_cast<std::ptrdiff_t>(kept)),
                           std::make_move_iterator(pieces_.end()));
    pieces_.resize(kept);

    std::unordered_map<const Block*, std::size_t> places;
    for (std::size_t piece = 0; piece < old.size(); ++piece)
        if (old[piece].isFirst)
            places.emplace(old[piece].block.get(), piece);
    if (kept == 0)
        pieces_.reserve(blocks.size() + 4);
    std::size_t next = 0; // the old piece that stands where the new one comes
    for (auto index = static_cast<std::uint32_t>(kept ? pieces_.back().index + 1 : 0); index < blocks.size(); ++index) {
        const auto same = places.find(blocks[index].get());
        if (same != places.end())
            next = same->second;
        // A block of the same kind in the old one's place is taken for its successor, as when code
        // is still being written. Its item, width and sideways shift move over, but its tokens
        // belong to the old words and are read again. Extracting the entry also keeps the clean-up
        // below from deleting the item.
        if (next < old.size() && same == places.end() && old[next].block->kind == blocks[index]->kind)
            if (const auto code = codes_.extract(old[next].block.get())) {
                code.mapped().hasTokens = false;
                codes_[blocks[index].get()] = std::move(code.mapped());
            }
        for (Piece& piece : piecesOf(blocks[index], index)) {
            // An unchanged block is cut into the same pieces, so its old ones match in order. A
            // changed block has to prove each piece: one grown from three pieces to four can keep
            // its first two and have only the rest laid out again.
            if (next < old.size() && (same != places.end() || looksTheSame(old[next], piece))) {
                piece.height = old[next].height;
                piece.isMeasured = old[next].isMeasured;
                piece.head = old[next].head;
                piece.laid = std::move(old[next].laid);
                // Leaves null behind, so the loop below drops only the nodes that no new piece
                // took over.
                piece.node = std::exchange(old[next].node, nullptr);
            }
            ++next;
            pieces_.push_back(std::move(piece));
        }
    }
    for (const Piece& piece : old) {
        if (piece.node)
            dropped_.push_back(piece.node);
        if (piece.index >= blocks.size() || blocks[piece.index] != piece.block)
            pictures_.erase(piece.block.get());
        if (const auto code = codes_.find(piece.block.get());
            code != codes_.end() && (piece.index >= blocks.size() || blocks[piece.index] != piece.block)) {
            // Deleted once control is back in the event loop, since the item may be in the middle
            // of handling something of its own.
            if (code->second.item)
                code->second.item->deleteLater();
            codes_.erase(code);
        }
    }
    // Estimates need a style and a width. Before the first polish there is neither a width nor a
    // place to give, and updatePolish() then places everything.
    if (style_ && laidWidth_ > 0)
        place(kept);
}

// Gives all pieces from this one on their places.
void ReplyText::place(std::size_t from)
{
    for (std::size_t at = from; at < pieces_.size(); ++at) {
        Piece& piece = pieces_[at];
        // A height of 0 means not known yet. The estimate holds until layOut() or a diff's item
        // gives the real one.
        if (piece.height == 0)
            piece.height = piece.estimate(laidWidth_, *style_);
        // Each top builds on the piece before, so the pieces above `from` must already be right. A
        // piece ending at 40 with a gap of 8 puts the next at 48.
        piece.top = at ? pieces_[at - 1].bottom() + piece.gapAfter(pieces_[at - 1]) : 0;
    }
    setImplicitHeight(pieces_.empty() ? 0 : std::ceil(pieces_.back().bottom()));
}

void ReplyText::layOut(Piece& piece)
{
    if (piece.laid)
        return;
    Code* code = piece.block->kind == Block::Kind::Code ? &codeOf(piece) : nullptr;
    if (code && isDiffCard(*piece.block))
        return; // its item has its height
    // The pieces of a block share one list of tokens, so a long block is read once and not for
    // each part.
    if (code && !code->hasTokens) {
        code->tokens = codeTokens(piece.block->text, piece.block->label);
        code->hasTokens = true;
    }
    // Code that doesn't wrap gets endless room and is moved sideways instead. With wrapping, a
    // width of 600 and an inset of 12 leave 576.
    const double room = !code ? laidWidth_ : wrapsCode_ ? laidWidth_ - 2 * piece.inset().x() : endless;
    piece.laid = std::make_unique<LaidText>(piece.block, piece.part, room, *style_,
                                            code ? std::span<const CodeToken>(code->tokens) : std::span<const CodeToken>(),
                                            movedOf(piece));
    piece.height = piece.laid->height() + piece.margins();
    piece.isMeasured = true;
    if (piece.block->kind == Block::Kind::Picture)
        findPicture(piece);
    if (code || piece.block->kind == Block::Kind::Table) {
        Code& block = codeOf(piece);
        // The widest piece laid out so far decides how far the whole block can be moved, so this
        // width can still grow as more of it comes into view.
        block.width = std::max(block.width, piece.laid->contentWidth());
    }
}

// Until there is one, and where there is none, its words stand in its place.
void ReplyText::findPicture(Piece& piece)
{
    if (folder_.isEmpty())
        return;
    // The empty entry marks the picture as asked for, so later layouts don't read it again. Its
    // size stays empty until there is a picture, and then the height comes from it: 300 pixels at
    // 2 per unit make 150.
    const auto [known, isNew] = pictures_.try_emplace(piece.block.get());
    if (!isNew) {
        piece.height = known->second.size.isEmpty() ? piece.height : known->second.size.height() / pixelsOf(*this);
        return;
    }
    QString path = QString::fromStdString(piece.block->addresses.at(piece.block->runs.at(0).address));
    // An address that is no file URL is a path relative to folder_, with its percent signs
    // decoded: "img/a%20b.png" becomes "img/a b.png". QDir leaves an absolute path as it is.
    path = path.startsWith("file://") ? QUrl(path).toLocalFile() : QUrl::fromPercentEncoding(path.toUtf8());
    readPicture(QDir(folder_).absoluteFilePath(path), static_cast<int>(std::min(widestPicture, laidWidth_) * pixelsOf(*this)),
                [self = QPointer(this), block = piece.block](const Picture& picture) {
                    if (self)
                        self->takePicture(block, picture);
                });
}

void ReplyText::takePicture(const std::shared_ptr<const Block>& block, const Picture& picture)
{
    const auto known = pictures_.find(block.get());
    // The entry is gone if the reply dropped the block or the pictures were cleared for a new
    // width.
    if (known == pictures_.end())
        return;
    known->second = picture;
    layOutAnew(*block);
}

void ReplyText::layOutView()
{
    const double top = viewTop_ - aheadOfView, bottom = viewBottom_ + aheadOfView;
    std::size_t first = 0;
    while (first < pieces_.size() && pieces_[first].bottom() < top)
        ++first;
    std::size_t last = first;
    for (double y = first < pieces_.size() ? pieces_[first].top : 0; last < pieces_.size() && y < bottom; ++last) {
        Piece& piece = pieces_[last];
        layOut(piece);
        // Laying out the pieces above may have changed their heights, so the top is worked out
        // anew before `y` decides whether the view is full.
        piece.top = last ? pieces_[last - 1].bottom() + piece.gapAfter(pieces_[last - 1]) : 0;
        y = piece.bottom();
    }
    place(first);

    // Layouts are dropped only half a stretch beyond the one laid out, so small scrolls back and
    // forth don't throw away and rebuild the same pieces. For a stretch from 0 to 1600, a piece
    // below goes when its top is past 2400. Its height stays.
    const double far = (bottom - top) / 2;
    for (Piece& piece : pieces_)
        if (piece.laid && (piece.bottom() < top - far || piece.top > bottom + far)) {
            piece.laid.reset();
            if (piece.node)
                dropped_.push_back(std::exchange(piece.node, nullptr));
        }
}

void ReplyText::layOutAnew(const Block& block)
{
    for (Piece& piece : pieces_) {
        if (piece.block.get() != &block)
            continue;
        piece.laid.reset();
        if (piece.node)
            dropped_.push_back(std::exchange(piece.node, nullptr));
    }
    polish();
}

// Replaces estimates by real heights a little at a time and returns true while pieces are left, so
// it is to be called again. The time is checked between pieces, so a single long one can overrun
// it.
bool ReplyText::measure(double milliseconds)
{
    if (!style_ || laidWidth_ <= 0)
        return false;
    QElapsedTimer time;
    time.start();
    bool isMore = false;
    std::size_t first = pieces_.size();
    for (std::size_t at = 0; at < pieces_.size() && !isMore; ++at) {
        Piece& piece = pieces_[at];
        if (piece.isMeasured || isDiff(*piece.block))
            continue;
        isMore = static_cast<double>(time.nsecsElapsed()) > milliseconds * 1e6;
        if (isMore)
            break;
        first = std::min(first, at);
        layOut(piece);
        // Only the height is wanted here. Keeping the layout of every piece would undo what
        // layOutView() saves.
        piece.laid.reset();
    }
    if (first < pieces_.size())
        place(first);
    return isMore;
}

void ReplyText::updatePolish()
{
    if (!style_ || width() <= 0)
        return;
    if (measures_ != style_->measures() || laidWidth_ != width()) {
        // Needs the old laidWidth_, so it comes before the new one is stored. From 600 to 700 both
        // widths are capped at 480 and the pictures stay; from 400 to 500 they have to be read
        // again.
        if (std::min(widestPicture, laidWidth_) != std::min(widestPicture, width()))
            pictures_.clear(); // they were read in another size
        measures_ = style_->measures();
        laidWidth_ = width();
        for (Piece& piece : pieces_) {
            piece.laid.reset();
            piece.isMeasured = false;
            // Sends place() back to estimates, because heights from another width or other fonts
            // no longer hold.
            piece.height = 0;
            if (piece.node)
                dropped_.push_back(std::exchange(piece.node, nullptr));
        }
        for (auto& [block, code] : codes_)
            code.width = code.moved = 0;
        place(0);
    }
    // Layouts come first: the tools need the width of the first line of code to know whether they
    // fit beside it.
    layOutView();
    updateItems();
    update();
}

void ReplyText::geometryChange(const QRectF& now, const QRectF& before)
{
    QQuickItem::geometryChange(now, before);
    if (now.width() != before.width())
        polish();
}

// The tools of code, and diffs, are items of their own.
void ReplyText::updateItems()
{
    bool isMoved = false;
    for (std::size_t at = 0; at < pieces_.size(); ++at) {
        Piece& piece = pieces_[at];
        if (piece.block->kind != Block::Kind::Code || !piece.isFirst)
            continue;
        std::size_t last = at;
        // Relies on the last piece of each block being marked as such. A block counts as near the
        // view if any stretch of it is, even when its first piece is far above.
        while (!pieces_[last].isLast)
            ++last;
        const bool isDiff = isDiffCard(*piece.block);
        if (pieces_[last].bottom() > viewTop_ - aheadOfView && piece.top < viewBottom_ + aheadOfView) {
            if (QQuickItem* item = itemFor(piece, isDiff ? diffView_ : codeTools_))
                isMoved |= isDiff ? takeHeight(piece, *item) : makeRoomForTools(piece, *item);
        } else if (const auto code = codes_.find(piece.block.get()); code != codes_.end() && code->second.item && !isDiff) {
            code->second.item->setVisible(false);
            // Tools that left the view wait here for another block, so scrolling through much code
            // needs few of them. Diffs keep their items, whose heights the layout depends on.
            spareTools_.push_back(std::exchange(code->second.item, nullptr));
        }
    }
    if (isMoved)
        place(0);
    // A second pass, because place() may just have moved pieces whose items were handled in the
    // first.
    for (const Piece& piece : pieces_)
        if (piece.isFirst && piece.block->kind == Block::Kind::Code)
            if (const auto code = codes_.find(piece.block.get()); code != codes_.end() && code->second.item)
                code->second.item->setY(piece.top + (isDiffCard(*piece.block) ? 0 : toolsMargin));
}

QQuickItem* ReplyText::itemFor(const Piece& piece, QQmlComponent* component)
{
    Code& code = codeOf(piece);
    // Compares the block's address, so a block that grew gets its new values although its item is
    // kept.
    if (!component || (code.item && code.shown == piece.block))
        return code.item;
    const bool isDiff = component == diffView_;
    const QVariantMap values = isDiff
        ? QVariantMap{{"text", QString::fromStdString(piece.block->text)}}
        : QVariantMap{{"reply", QVariant::fromValue(this)},
                      {"block", piece.index},
                      {"language", title_.isEmpty() ? QString::fromStdString(codeLabel(piece.block->label)) : title_}};
    if (!code.item && !isDiff && !spareTools_.empty()) {
        code.item = spareTools_.back();
        spareTools_.pop_back();
        code.item->setVisible(true);
    }
    if (code.item) {
        for (const auto& [name, value] : values.asKeyValueRange())
            code.item->setProperty(name.toLatin1(), value);
    } else {
        // Initial properties are set before the component is completed, so its bindings and
        // required properties have them from the start.
        code.item = qobject_cast<QQuickItem*>(component->createWithInitialProperties(values, QQmlEngine::contextForObject(this)));
        if (!code.item) {
            qWarning("%s", qPrintable(component->errorString()));
            return nullptr;
        }
        // The QObject parent owns the item and deletes it in the end; the parent item is what
        // makes it appear and move with the text.
        code.item->setParent(this);
        code.item->setParentItem(this);
        // The height of a diff can settle later, so each change leads to a polish, where
        // takeHeight() reads it.
        if (isDiff)
            connect(code.item, &QQuickItem::implicitHeightChanged, this, &QQuickItem::polish);
    }
    code.shown = piece.block;
    return code.item;
}

bool ReplyText::takeHeight(Piece& piece, QQuickItem& diff)
{
    // Set before the height is read, because the item may work out its height from its width.
    diff.setWidth(width());
    piece.isMeasured = true;
    return std::exchange(piece.height, diff.implicitHeight()) != piece.height;
}

// True if that changes its height.
bool ReplyText::makeRoomForTools(Piece& piece, QQuickItem& tools)
{
    tools.setX(width() - tools.width() - toolsMargin);
    // With a width of 600 and tools 80 wide, the tools start at 512. An inset of 12 and a first
    // line of 520 reach 532, so the code has to begin below them.
    const bool isBelow = piece.laid && piece.inset().x() + piece.laid->firstLineWidth() > tools.x();
    const double head = isBelow ? tools.height() - 2 : 0;
    if (!piece.laid || head == piece.head)
        return false;
    // Only the difference is added, so the room isn't counted twice when the tools are checked
    // again: from 0 to 26 adds 26, and back to 0 takes it away.
    piece.height += head - piece.head;
    piece.head = head;
    if (piece.node) // what can be moved sideways is cut off at its height
        dropped_.push_back(std::exchange(piece.node, nullptr));
    return true;
}

// Places

Piece& ReplyText::pieceAt(double y)
{
    // Finds the last piece that starts at or above `y`, so a gap belongs to the piece before it,
    // and points above or below all pieces give the first or last. There must be at least one
    // piece.
    const auto after = std::ranges::upper_bound(pieces_, y, {}, &Piece::top);
    return after == pieces_.begin() ? *after : *std::prev(after);
}

Piece& ReplyText::pieceOf(const Place& place)
{
    // At a seam the later piece wins: with parts from 0 and from 100, offset 100 lies in the
    // second.
    const auto isAfter = [&](const Piece& piece) {
        return piece.index > place.block || (piece.index == place.block && piece.part.from > place.offset);
    };
    const auto after = std::ranges::partition_point(pieces_, [&](const Piece& piece) { return !isAfter(piece); });
    return after == pieces_.begin() ? *after : *std::prev(after);
}

// Lays out a piece that may be out of view and corrects the places below it if the estimate was
// off. The piece must be an element of pieces_, and not a diff card, for which layOut() leaves
// nothing to return; callers handle those first.
const LaidText& ReplyText::laidOut(Piece& piece)
{
    const double before = piece.height;
    layOut(piece);
    if (piece.height != before)
        place(static_cast<std::size_t>(&piece - pieces_.data()));
    return *piece.laid;
}

double ReplyText::sidewaysRoom(const Piece& piece) const
{
    const auto code = codes_.find(piece.block.get());
    // Code 900 wide with insets of 12 in an item of 600 can be moved by 324.
    return code == codes_.end() ? 0 : std::max(0.0, code->second.width + 2 * piece.inset().x() - width());
}

double ReplyText::movedOf(const Piece& piece) const
{
    const auto code = codes_.find(piece.block.get());
    return code == codes_.end() ? 0 : code->second.moved;
}

QPointF ReplyText::toText(const Piece& piece, QPointF point) const
{
    // Undoes the shift, the top and the inset. With a shift of 50, a top of 200 and an inset of 12
    // and 8, the point 100, 230 becomes 138, 22. caretAt() goes the other way.
    return point - QPointF(-movedOf(piece), piece.top) - piece.inset();
}

Place ReplyText::placeAt(QPointF point)
{
    if (pieces_.empty() || laidWidth_ <= 0)
        return {};
    Piece& piece = pieceAt(point.y());
    // A diff has no places inside it here, so its upper half means its start and its lower half
    // its end.
    if (isDiffCard(*piece.block))
        return {piece.index, point.y() < piece.top + piece.height / 2 ? 0 : sizeOf(*piece.block)};
    return {piece.index, laidOut(piece).offsetAt(toText(piece, point))};
}

QRectF ReplyText::caretAt(const Place& place)
{
    if (pieces_.empty() || laidWidth_ <= 0)
        return {};
    Piece& piece = pieceOf(place);
    if (isDiffCard(*piece.block))
        return {0, piece.top, 1, piece.height};
    const QRectF caret = laidOut(piece).caretAt(place.offset);
    return caret.translated(piece.inset() + QPointF(-movedOf(piece), piece.top));
}

// What a screen reader says

std::pair<std::size_t, std::size_t> ReplyText::inSight() const
{
    // Uses the view itself, without the stretch ahead of it. Both searches rely on the pieces
    // standing in order from top to bottom.
    const auto first = std::ranges::partition_point(pieces_, [&](const Piece& piece) { return piece.bottom() < viewTop_; });
    const auto last = std::partition_point(first, pieces_.end(), [&](const Piece& piece) { return piece.top < viewBottom_; });
    return {static_cast<std::size_t>(first - pieces_.begin()), static_cast<std::size_t>(last - pieces_.begin())};
}

int ReplyText::partCount() const
{
    const auto [first, last] = inSight();
    return static_cast<int>(last - first);
}

SpokenParts::Part ReplyText::part(int number) const
{
    // The number counts from the first piece in sight, so it must be below partCount() for the
    // same view.
    const Piece& piece = pieces_[inSight().first + static_cast<std::size_t>(number)];
    const Block& block = *piece.block;
    std::string text;
    // Labels go with the first piece only, so a long block isn't announced again at each of its
    // parts.
    if (piece.isFirst && block.kind == Block::Kind::Item)
        text = block.label + " ";
    else if (piece.isFirst && block.kind == Block::Kind::Code)
        text = spokenCodeLabel(block.label) + "\n";
    else if (piece.isFirst && block.kind == Block::Kind::Table)
        text = texts::tableRows(std::to_string(block.cells.size() / block.columns.size() - 1)) + "\n";
    text.append(block.text, piece.part.from, piece.part.to - piece.part.from);
    return {QString::fromStdString(text), {0, piece.top, width(), piece.height}, block.kind == Block::Kind::Heading};
}

QString ReplyText::spokenName() const
{
    constexpr std::uint32_t most = 200; // blocks: nobody listens to more at once
    const Range whole = wholeOf(reply_);
    // The limit is the start of block 200, so at most blocks 0 to 199 are read out, and a shorter
    // reply ends at its own end.
    return QString::fromStdString(textOf({whole.from, std::min(whole.to, Place{most, 0})}, reply_));
}

} // namespace korvo::content
