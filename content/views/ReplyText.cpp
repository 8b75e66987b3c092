#include "content/views/ReplyText.h"

#include "content/views/Copying.h"
#include "content/views/CodeLabel.h"
#include "content/views/PieceNode.h"
#include "content/views/SceneText.h"
#include "localization/texts/content.h"

#include <QtCore/QDir>
#include <QtCore/QElapsedTimer>
#include <QtCore/QTextBoundaryFinder>
#include <QtGui/QCursor>
#include <QtGui/QGuiApplication>
#include <QtGui/QStyleHints>
#include <QtQml/QQmlEngine>

#include <algorithm>

namespace korvo::content {
namespace {

constexpr double aheadOfView = 200; // laid out before it is seen
constexpr double cardRadius = 8, toolsMargin = 8;
constexpr double widestPicture = 480;
constexpr double cursorWidth = 5, quoteRule = 2;

double pixelsOf(const QQuickItem& item) { return item.window() ? item.window()->effectiveDevicePixelRatio() : 1; }

std::uint32_t sizeOf(const Block& block) { return static_cast<std::uint32_t>(block.text.size()); }

// The same words in the same looks: a long block that grew keeps its first parts.
bool looksTheSame(const Piece& one, const Piece& other)
{
    if (one.part != other.part || one.isLast != other.isLast || one.isFirst != other.isFirst)
        return false;
    const Block &block = *one.block, &now = *other.block;
    if (block.kind != now.kind || block.depth != now.depth || block.quote != now.quote || block.label != now.label
        || block.kind == Block::Kind::Table)
        return false;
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
    hasCaret_ &= reply.isBeingWritten() == reply_.isBeingWritten(); // in another text it means nothing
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
        if (next < old.size() && same == places.end() && old[next].block->kind == blocks[index]->kind)
            if (const auto code = codes_.extract(old[next].block.get())) {
                code.mapped().hasTokens = false;
                codes_[blocks[index].get()] = std::move(code.mapped());
            }
        for (Piece& piece : piecesOf(blocks[index], index)) {
            if (next < old.size() && (same != places.end() || looksTheSame(old[next], piece))) {
                piece.height = old[next].height;
                piece.isMeasured = old[next].isMeasured;
                piece.head = old[next].head;
                piece.laid = std::move(old[next].laid);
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
            if (code->second.item)
                code->second.item->deleteLater();
            codes_.erase(code);
        }
    }
    if (style_ && laidWidth_ > 0)
        place(kept);
}

// Gives all pieces from this one on their places.
void ReplyText::place(std::size_t from)
{
    for (std::size_t at = from; at < pieces_.size(); ++at) {
        Piece& piece = pieces_[at];
        if (piece.height == 0)
            piece.height = piece.estimate(laidWidth_, *style_);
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
    if (code && !code->hasTokens) {
        code->tokens = codeTokens(piece.block->text, piece.block->label);
        code->hasTokens = true;
    }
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
        block.width = std::max(block.width, piece.laid->contentWidth());
    }
}

// Until there is one, and where there is none, its words stand in its place.
void ReplyText::findPicture(Piece& piece)
{
    if (folder_.isEmpty())
        return;
    const auto [known, isNew] = pictures_.try_emplace(piece.block.get());
    if (!isNew) {
        piece.height = known->second.size.isEmpty() ? piece.height : known->second.size.height() / pixelsOf(*this);
        return;
    }
    QString path = QString::fromStdString(piece.block->addresses.at(piece.block->runs.at(0).address));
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
        piece.top = last ? pieces_[last - 1].bottom() + piece.gapAfter(pieces_[last - 1]) : 0;
        y = piece.bottom();
    }
    place(first);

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
        if (std::min(widestPicture, laidWidth_) != std::min(widestPicture, width()))
            pictures_.clear(); // they were read in another size
        measures_ = style_->measures();
        laidWidth_ = width();
        for (Piece& piece : pieces_) {
            piece.laid.reset();
            piece.isMeasured = false;
            piece.height = 0;
            if (piece.node)
                dropped_.push_back(std::exchange(piece.node, nullptr));
        }
        for (auto& [block, code] : codes_)
            code.width = code.moved = 0;
        place(0);
    }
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
        while (!pieces_[last].isLast)
            ++last;
        const bool isDiff = isDiffCard(*piece.block);
        if (pieces_[last].bottom() > viewTop_ - aheadOfView && piece.top < viewBottom_ + aheadOfView) {
            if (QQuickItem* item = itemFor(piece, isDiff ? diffView_ : codeTools_))
                isMoved |= isDiff ? takeHeight(piece, *item) : makeRoomForTools(piece, *item);
        } else if (const auto code = codes_.find(piece.block.get()); code != codes_.end() && code->second.item && !isDiff) {
            code->second.item->setVisible(false);
            spareTools_.push_back(std::exchange(code->second.item, nullptr));
        }
    }
    if (isMoved)
        place(0);
    for (const Piece& piece : pieces_)
        if (piece.isFirst && piece.block->kind == Block::Kind::Code)
            if (const auto code = codes_.find(piece.block.get()); code != codes_.end() && code->second.item)
                code->second.item->setY(piece.top + (isDiffCard(*piece.block) ? 0 : toolsMargin));
}

QQuickItem* ReplyText::itemFor(const Piece& piece, QQmlComponent* component)
{
    Code& code = codeOf(piece);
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
        code.item = qobject_cast<QQuickItem*>(component->createWithInitialProperties(values, QQmlEngine::contextForObject(this)));
        if (!code.item) {
            qWarning("%s", qPrintable(component->errorString()));
            return nullptr;
        }
        code.item->setParent(this);
        code.item->setParentItem(this);
        if (isDiff)
            connect(code.item, &QQuickItem::implicitHeightChanged, this, &QQuickItem::polish);
    }
    code.shown = piece.block;
    return code.item;
}

bool ReplyText::takeHeight(Piece& piece, QQuickItem& diff)
{
    diff.setWidth(width());
    piece.isMeasured = true;
    return std::exchange(piece.height, diff.implicitHeight()) != piece.height;
}

// True if that changes its height.
bool ReplyText::makeRoomForTools(Piece& piece, QQuickItem& tools)
{
    tools.setX(width() - tools.width() - toolsMargin);
    const bool isBelow = piece.laid && piece.inset().x() + piece.laid->firstLineWidth() > tools.x();
    const double head = isBelow ? tools.height() - 2 : 0;
    if (!piece.laid || head == piece.head)
        return false;
    piece.height += head - piece.head;
    piece.head = head;
    if (piece.node) // what can be moved sideways is cut off at its height
        dropped_.push_back(std::exchange(piece.node, nullptr));
    return true;
}

// Places

Piece& ReplyText::pieceAt(double y)
{
    const auto after = std::ranges::upper_bound(pieces_, y, {}, &Piece::top);
    return after == pieces_.begin() ? *after : *std::prev(after);
}

Piece& ReplyText::pieceOf(const Place& place)
{
    const auto isAfter = [&](const Piece& piece) {
        return piece.index > place.block || (piece.index == place.block && piece.part.from > place.offset);
    };
    const auto after = std::ranges::partition_point(pieces_, [&](const Piece& piece) { return !isAfter(piece); });
    return after == pieces_.begin() ? *after : *std::prev(after);
}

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
    return code == codes_.end() ? 0 : std::max(0.0, code->second.width + 2 * piece.inset().x() - width());
}

double ReplyText::movedOf(const Piece& piece) const
{
    const auto code = codes_.find(piece.block.get());
    return code == codes_.end() ? 0 : code->second.moved;
}

QPointF ReplyText::toText(const Piece& piece, QPointF point) const
{
    return point - QPointF(-movedOf(piece), piece.top) - piece.inset();
}

Place ReplyText::placeAt(QPointF point)
{
    if (pieces_.empty() || laidWidth_ <= 0)
        return {};
    Piece& piece = pieceAt(point.y());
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
    const Piece& piece = pieces_[inSight().first + static_cast<std::size_t>(number)];
    const Block& block = *piece.block;
    std::string text;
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
    return QString::fromStdString(textOf({whole.from, std::min(whole.to, Place{most, 0})}, reply_));
}

// Selecting

Range ReplyText::marked() const
{
    return selection_ && selection_->owner() == key_ ? selection_->range() : Range();
}

void ReplyText::selectAll()
{
    if (!selection_)
        setSelection(new TextSelection(this));
    anchor_ = {};
    caret_ = wholeOf(reply_).to;
    selection_->select(key_, reply_, wholeOf(reply_));
}

void ReplyText::copyBlock(int block) const
{
    if (block >= 0 && static_cast<std::size_t>(block) < reply_.blocks().size())
        copyText(reply_.blocks()[static_cast<std::size_t>(block)]->text);
}

void ReplyText::copy() const
{
    const Range range = marked();
    copyText(textOf(range.isEmpty() ? wholeOf(reply_) : range, reply_));
}

namespace {

// The nearest boundary before or after a place, over the edges of blocks.
Place stepFrom(const Place& place, const Reply& reply, QTextBoundaryFinder::BoundaryType type, bool isForward)
{
    const std::string& text = reply.blocks()[place.block]->text;
    if (isForward ? place.offset >= text.size() : place.offset == 0) {
        if (isForward)
            return place.block + 1 < reply.blocks().size() ? Place{place.block + 1, 0} : place;
        return place.block > 0 ? Place{place.block - 1, sizeOf(*reply.blocks()[place.block - 1])} : place;
    }
    // A word isn't longer than this, and all of a long text would take too long.
    constexpr std::size_t reach = 256;
    std::size_t from = isForward || place.offset < reach ? (isForward ? place.offset : 0) : place.offset - reach;
    while ((text[from] & 0xc0) == 0x80)
        --from;
    std::size_t to = isForward ? std::min<std::size_t>(place.offset + reach, text.size()) : place.offset;
    while (to < text.size() && (text[to] & 0xc0) == 0x80)
        ++to;
    const QString part = QString::fromUtf8(text.data() + from, static_cast<qsizetype>(to - from));
    QTextBoundaryFinder finder(type, part);
    finder.setPosition(isForward ? 0 : part.size());
    const qsizetype found = isForward ? finder.toNextBoundary() : finder.toPreviousBoundary();
    if (found < 0)
        return {place.block, static_cast<std::uint32_t>(isForward ? to : from)};
    return {place.block, static_cast<std::uint32_t>(from + static_cast<std::size_t>(QStringView(part).left(found).toUtf8().size()))};
}

} // namespace

Range ReplyText::unitAt(const Place& place) const
{
    if (unit_ == Unit::Character || place.block >= reply_.blocks().size())
        return {place, place};
    const Block& block = *reply_.blocks()[place.block];
    if (unit_ == Unit::Word) {
        const Place end = place.offset < block.text.size() ? stepFrom(place, reply_, QTextBoundaryFinder::Word, true) : place;
        return {end.offset > 0 ? stepFrom(end, reply_, QTextBoundaryFinder::Word, false) : end, end};
    }
    if (block.kind != Block::Kind::Code && block.kind != Block::Kind::Table)
        return {{place.block, 0}, {place.block, sizeOf(block)}};
    const std::size_t before = place.offset ? block.text.find_last_of("\n\t", place.offset - 1) : std::string::npos;
    const std::size_t after = block.text.find_first_of(block.kind == Block::Kind::Code ? "\n" : "\n\t", place.offset);
    return {{place.block, static_cast<std::uint32_t>(before == std::string::npos ? 0 : before + 1)},
            {place.block, static_cast<std::uint32_t>(std::min(after, block.text.size()))}};
}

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
    if (event->button() == Qt::RightButton) {
        Q_EMIT menuRequested(event->position().x(), event->position().y());
        return;
    }
    const QStyleHints* hints = QGuiApplication::styleHints();
    const bool isNear = (event->position() - pressed_).manhattanLength() <= hints->mouseDoubleClickDistance();
    const bool isSoon = event->timestamp() - lastClick_ < static_cast<quint64>(hints->mouseDoubleClickInterval());
    clicks_ = isNear && isSoon && clicks_ < 3 ? clicks_ + 1 : 1;
    lastClick_ = event->timestamp();
    pressed_ = event->position();
    unit_ = clicks_ == 1 ? Unit::Character : clicks_ == 2 ? Unit::Word : Unit::Block;
    const Place place = placeAt(event->position());
    if (event->modifiers() & Qt::ShiftModifier && !marked().isEmpty()) {
        const Range range = marked();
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
    if (const Range range = marked(); !range.isEmpty())
        offerSelection(textOf(range, reply_));
    else if (const Link link = linkAt(event->position()))
        Q_EMIT linkActivated(addressOf(link));
}

void ReplyText::mouseUngrabEvent()
{
    setDragging(false);
}

void ReplyText::setDragging(bool isDragging)
{
    if (std::exchange(isDragging_, isDragging) == isDragging)
        return;
    setKeepMouseGrab(isDragging);
    Q_EMIT draggedChanged();
}

void ReplyText::hoverMoveEvent(QHoverEvent* event)
{
    const Link link = linkAt(event->position());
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
    const QPoint turned = event->pixelDelta().isNull() ? event->angleDelta() / 2 : event->pixelDelta();
    const int turn = event->modifiers() & Qt::ShiftModifier && turned.x() == 0 ? turned.y() : turned.x();
    event->ignore();
    if (turn == 0 || pieces_.empty())
        return;
    const Piece& piece = pieceAt(event->position().y());
    const double most = sidewaysRoom(piece);
    if (most == 0)
        return;
    event->accept();
    Code& code = codeOf(piece);
    code.moved = std::clamp(code.moved - turn, 0.0, most);
    if (piece.block->kind == Block::Kind::Table && std::abs(code.moved - code.laidAt) > sideways / 2) {
        code.laidAt = code.moved;
        layOutAnew(*piece.block);
    }
    update();
}

void ReplyText::focusInEvent(QFocusEvent* event)
{
    showsCaret_ = event->reason() == Qt::TabFocusReason || event->reason() == Qt::BacktabFocusReason;
    if (showsCaret_ && !hasCaret_ && !pieces_.empty()) {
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
        const double half = isForward ? style_->line() / 2 : -style_->line() / 2;
        double y = caret.center().y();
        do { // over gaps
            y += half;
            place = placeAt({caret.center().x(), y});
        } while (caretAt(place).top() == caret.top() && y > 0 && y < implicitHeight());
        break;
    }
    case Step::EndOfLine: {
        Piece& piece = pieceOf(caret_);
        if (isDiffCard(*piece.block))
            place.offset = isForward ? sizeOf(*piece.block) : 0;
        else
            place.offset = isForward ? laidOut(piece).lineEnd(caret_.offset) : laidOut(piece).lineStart(caret_.offset);
        break;
    }
    case Step::End: place = isForward ? wholeOf(reply_).to : Place(); break;
    }
    unit_ = Unit::Character;
    if (!event->matches(move->select))
        anchor_ = {place, place};
    else if (marked().isEmpty())
        anchor_ = {caret_, caret_};
    selectTo(place);
    Q_EMIT selecting(topOf(place));
    return true;
}

// Drawing

QSGNode* ReplyText::updatePaintNode(QSGNode* before, UpdatePaintNodeData*)
{
    if (!before) { // whatever there was went with it
        dropped_.clear();
        for (Piece& piece : pieces_)
            piece.node = nullptr;
    }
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
    const bool isRepainted = std::exchange(isRepainted_, false);
    for (Piece& piece : pieces_) {
        if (piece.node && isRepainted) {
            delete piece.node;
            piece.node = nullptr;
        }
        if (!piece.laid || (!piece.node && (piece.bottom() < viewTop_ || piece.top > viewBottom_)))
            continue;
        if (!piece.node) {
            const bool canMove = piece.block->kind == Block::Kind::Code || piece.block->kind == Block::Kind::Table;
            const QRectF window(0, 0, width() - 2 * piece.inset().x(), piece.height);
            piece.node = new PieceNode(canMove ? &window : nullptr);
            const auto picture = pictures_.find(piece.block.get());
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
    if (showsCaret_ && !focused_ && !pieces_.empty() && pieceOf(caret_).laid) {
        const QRectF caret = caretAt(caret_);
        addRectangle(cursor, this, {caret.left() - 0.5, caret.top(), 1.5, caret.height()}, style_->accent);
    }
    if (isGrowing_ && !pieces_.empty() && pieces_.back().laid) {
        const Piece& last = pieces_.back();
        const QRectF end = last.laid->caretAt(last.part.to).translated(last.inset() + QPointF(-movedOf(last), last.top));
        addRectangle(cursor, this, {end.left() + 1, end.top() + 1, cursorWidth, end.height() - 1}, style_->accent);
    }
    return root;
}

void ReplyText::paintMarks(Piece& piece, const Range& range)
{
    const auto areaOfRun = [&](const Link& link) {
        const Run& run = piece.block->runs[link.run];
        return piece.laid->areaOf({std::max(run.from, piece.part.from), std::min(run.to, piece.part.to)});
    };
    const Cell part = partOf(range, reply_, piece.index);
    const Cell shown{std::max(part.from, piece.part.from), std::min(part.to, piece.part.to)};
    const bool isInside = !range.isEmpty() && piece.index > range.from.block && piece.index < range.to.block;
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
    piece.isMarked |= hovered_.block == piece.index || focused_.block == piece.index;
}

// What reaches over several pieces: the ground of code, the rule beside a quote.
void ReplyText::paintCards(QSGNode* into)
{
    const auto isQuoted = [](const Piece& piece) { return piece.block->quote >= 0; };
    const auto isCard = [&](const Piece& piece) {
        return piece.block->kind == Block::Kind::Code && !isDiffCard(*piece.block);
    };
    const auto add = [&](std::size_t first, std::size_t last, double left, double width, const QColor& color, double radius) {
        const double top = std::max(pieces_[first].top, viewTop_ - aheadOfView);
        const double bottom = std::min(pieces_[last].bottom(), viewBottom_ + aheadOfView);
        if (top < bottom)
            addRectangle(into, this, {left, top, width, bottom - top}, color, radius);
    };
    for (std::size_t at = 0, last = 0; at < pieces_.size(); at = last + 1) {
        last = at;
        if (isCard(pieces_[at])) {
            while (!pieces_[last].isLast)
                ++last;
            add(at, last, 0, width(), style_->surface, cardRadius);
        } else if (isQuoted(pieces_[at])) {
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
        if (!piece.node || sidewaysRoom(piece) - movedOf(piece) <= 1)
            continue;
        const bool isCode = piece.block->kind == Block::Kind::Code;
        const double right = width() - piece.inset().x();
        addFade(into, this, {right - fade, piece.top + piece.inset().y(), fade, piece.height - piece.margins()},
                isCode ? style_->surface : style_->canvas);
    }
}

} // namespace korvo::content
