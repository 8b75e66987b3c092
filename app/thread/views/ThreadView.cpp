/*
 * Lays out rows of unequal height while keeping items only for those near the visible part.
 * Changes of rows, size or scroll position merely update the state and call polish();
 * updatePolish() then turns heights into offsets, mounts and measures what is near, and places it.
 * Between layouts the position is held by the top row and the gap to its edge, or by the end when
 * the view follows it. moveOn() runs with the frames and eases what is left to scroll, and
 * measureNext() replaces estimated heights while the view is idle.
 */
#include "app/thread/views/ThreadView.h"

#include "app/thread/ThreadRow.h"

#include <QtQml/QQmlComponent>
#include <QtQml/QQmlContext>
#include <QtQuick/QQuickWindow>

#include <cmath>

namespace korvo::views {
namespace {

// Rows this far beyond either edge are mounted too, so they are measured before they come into
// sight.
constexpr double overscan = 160;
constexpr double wheelStep = 90; // for one notch
constexpr double nearEnd = 32;   // who is so near to the end follows it
constexpr double letterWidth = 7, lineHeight = 23;
constexpr auto idlePause = std::chrono::milliseconds(120);
constexpr qint64 idleWork = 2; // milliseconds

// Builds a new map, as keys can't change in place. With first 2 and by 3, place 1 stays and 2
// becomes 5. Before a negative shift the removed places must be gone, or two rows would claim one
// key.
template <class Value>
std::map<int, Value> shifted(const std::map<int, Value>& all, int first, int by)
{
    std::map<int, Value> moved;
    for (const auto& [place, value] : all)
        moved.emplace(place < first ? place : place + by, value);
    return moved;
}

} // namespace

ThreadView::ThreadView(QQuickItem* parent) : QQuickItem(parent)
{
    setClip(true);
    // Presses aren't taken by the view itself; wheel and keys don't depend on this.
    setAcceptedMouseButtons(Qt::NoButton);
    idle_.setSingleShot(true);
    idle_.callOnTimeout(this, &ThreadView::measureNext);
}

void ThreadView::setRows(QAbstractItemModel* rows)
{
    if (rows_ == rows)
        return;
    if (rows_)
        rows_->disconnect(this);
    // Each unmount erases the first entry, so the loop starts from the beginning again. The items
    // are kept for the next model.
    while (!mounted_.empty())
        unmount(mounted_.begin()->first);
    rows_ = static_cast<ShownRows*>(rows);
    heights_.clear();
    atEnd_ = true;
    isPlaced_ = false;
    missed_ = 0;
    toGo_ = behind_ = 0;
    if (rows_) {
        // This signal comes after the insertion, so the new rows can already be read for their
        // estimates. Removal is heard beforehand, while places still match the rows. In both, last
        // is inclusive.
        connect(rows_, &QAbstractItemModel::rowsInserted, this,
                [this](const QModelIndex&, int first, int last) { insertRows(first, last - first + 1); });
        connect(rows_, &QAbstractItemModel::rowsAboutToBeRemoved, this,
                [this](const QModelIndex&, int first, int last) { removeRows(first, last - first + 1); });
        insertRows(0, rows_->rowCount());
    }
    Q_EMIT rowsChanged();
    polish();
}

void ThreadView::insertRows(int first, int count)
{
    std::vector<Measured> added(count);
    for (int place = 0; place < count; ++place)
        added[place] = estimate(first + place);
    // Has to be asked before the heights grow: only rows added at the bottom count as missed, not
    // earlier ones added above.
    const bool isAtBottom = first == static_cast<int>(heights_.size());
    heights_.insert(heights_.begin() + first, added.begin(), added.end());
    mounted_ = shifted(mounted_, first, count);
    // Rows put at or above the top row push its number on, so the same row stays in place: with
    // top row 4, three rows at 0 make it 7.
    if (first <= topRow_ && !atEnd_)
        topRow_ += count;
    if (isAtBottom && !atEnd_)
        missed_ += count;
    polish();
}

void ThreadView::removeRows(int first, int count)
{
    for (int place = first; place < first + count; ++place)
        unmount(place);
    heights_.erase(heights_.begin() + first, heights_.begin() + first + count);
    mounted_ = shifted(mounted_, first, -count);
    // Removing rows 2 and 3 turns top row 5 into 3. If the top row itself goes, as 5 does with 4
    // to 6, the row that follows takes over at 4. This may point past the last row until the next
    // layout clamps it.
    topRow_ = topRow_ >= first + count ? topRow_ - count : std::min(topRow_, first);
    if (heights_.empty()) { // what comes now is another conversation, and begins at its end
        scrollToEnd();
        isPlaced_ = false;
    }
    polish();
}

// The thumb is honest only if long replies count as long before they are shown.
ThreadView::Measured ThreadView::estimate(int place) const
{
    const auto& row = *static_cast<const ThreadRow*>(rows_->row(place).get());
    // At least 20, so a view that has no width yet doesn't lead to a division by zero.
    const double lettersInLine = std::max(20.0, rowWidth() / letterWidth);
    const bool isText = row.kind == ThreadRow::Kind::You || row.kind == ThreadRow::Kind::Agent;
    // Counts bytes, not letters. At a width of 620 a line holds about 88, so 1000 bytes give 12
    // lines and a height of 296.
    const double lines = isText ? std::ceil(static_cast<double>(row.text().size()) / lettersInLine) : 1;
    return {.height = static_cast<float>(lines * lineHeight + 20)};
}

void ThreadView::setColumnWidth(qreal width)
{
    if (std::exchange(columnWidth_, width) != width)
        forgetHeights();
}

void ThreadView::setMargin(qreal margin)
{
    if (std::exchange(margin_, margin) != margin)
        forgetHeights();
}

void ThreadView::forgetHeights()
{
    for (Measured& measured : heights_)
        measured.isKnown = false; // still the best guess
    polish();
}

// Each offset is a row's top edge and the last one the bottom of all rows. Heights 50 and 30 with
// a margin of 28 give 28, 78, 108 and a total of 136.
void ThreadView::computeOffsets()
{
    offsets_.resize(heights_.size() + 1);
    double y = margin_;
    for (std::size_t place = 0; place < heights_.size(); ++place) {
        offsets_[place] = y;
        y += heights_[place].height;
    }
    offsets_.back() = y;
    total_ = y + margin_;
}

// Finds the last row that begins at or above y; what lies in the margins counts as the first or
// last row. There must be at least one row, which callers check, as the clamp has no valid range
// otherwise.
int ThreadView::rowAt(double y) const
{
    const auto after = std::ranges::upper_bound(offsets_, y);
    return std::clamp(static_cast<int>(after - offsets_.begin()) - 1, 0, static_cast<int>(heights_.size()) - 1);
}

void ThreadView::updatePolish()
{
    // Nothing is lost by leaving here: a new size, new rows or completion asks for another layout.
    if (!rows_ || width() <= 0 || height() <= 0 || !isComponentComplete())
        return;
    if (heights_.empty()) {
        total_ = position_ = 0;
        Q_EMIT moved();
        return;
    }
    double position = 0;
    // Measuring can change heights, which moves the position and may bring other rows near, so it
    // repeats until nothing changes, eight times at most.
    for (int pass = 0; pass < 8; ++pass) {
        computeOffsets();
        topRow_ = std::clamp(topRow_, 0, static_cast<int>(heights_.size()) - 1);
        position = atEnd_ ? end() : std::clamp(offsets_[topRow_] + topGap_, 0.0, end());
        // While the view glides it still shows what lies behind_ above the target, so rows are
        // mounted from there down to the end.
        if (!mountAndMeasure(rowAt(position - behind_ - overscan), rowAt(position + height() + overscan)))
            break;
    }
    // Glides only downwards and by less than a screen; a longer way is jumped. If the end moves
    // from 1000 to 1040, the rows stay at 1000 with 40 left to go, which moveOn() uses up.
    if (atEnd_ && glides_ && isPlaced_ && position > position_ && position - position_ < height()) {
        if (behind_ == 0)
            frame_.start();
        behind_ = position - position_;
    } else {
        behind_ = 0;
    }
    isPlaced_ = true;
    // The anchor is taken from the target, not from the place that the glide has reached.
    topRow_ = rowAt(position);
    topGap_ = position - offsets_[topRow_];
    place(position - behind_);
    if (behind_ > 0 && window())
        window()->update();
    // Comes with every layout near the top, not once, so a receiver has to expect repeats.
    if (position < height() && !atEnd_)
        Q_EMIT startNears();
    // Each layout starts the pause anew, so idle measuring waits until layouts have stopped for a
    // while.
    idle_.start(idlePause);
}

bool ThreadView::mountAndMeasure(int first, int last)
{
    for (auto next = mounted_.begin(); next != mounted_.end();) {
        // Steps on before unmount() erases the entry, which would invalidate the iterator.
        const auto [place, mounted] = *next++;
        // A held row stays mounted wherever it is, since hiding it would take the focus away from
        // what is in it.
        if ((place < first || place > last) && !isHeld(mounted.item))
            unmount(place);
    }
    bool changed = false;
    for (int place = first; place <= last; ++place) {
        const auto mounted = mounted_.find(place);
        QQuickItem* const item = mounted != mounted_.end() ? mounted->second.item : mount(place);
        // Without a delegate for its kind, a row keeps its estimated height and stays empty.
        if (!item)
            continue;
        // The width comes first, because the height of wrapped text follows from it.
        item->setWidth(rowWidth());
        // Made a float before it's compared with the stored one; a double that a float can't hold
        // would seem changed in every pass.
        const auto height = static_cast<float>(item->implicitHeight());
        changed |= std::exchange(heights_[place], {height, true}).height != height;
    }
    return changed;
}

QQuickItem* ThreadView::mount(int place)
{
    QObject* const row = rows_->shownRow(place);
    const QString kind = row->property("kind").toString();
    QQuickItem* item = nullptr;
    // An item of the same kind is used again and merely gets another row, so delegates must draw
    // everything from that property.
    if (const auto unused = unused_.find(kind); unused != unused_.end()) {
        item = unused->second;
        unused_.erase(unused);
        item->setProperty("row", QVariant::fromValue(row));
    } else {
        auto* const component = qvariant_cast<QQmlComponent*>(delegates_.value(kind));
        if (!component)
            return nullptr;
        item = qobject_cast<QQuickItem*>(
            component->createWithInitialProperties({{"row", QVariant::fromValue(row)}}, component->creationContext()));
        // A delegate that can't be created ends the program with the error from its QML.
        if (!item)
            qFatal("%s", qPrintable(component->errorString()));
        item->setParent(this);
        item->setParentItem(this);
        // A row that changes its height by itself, as a growing reply may, leads to a new layout.
        connect(item, &QQuickItem::implicitHeightChanged, this, &QQuickItem::polish);
    }
    item->setVisible(true);
    mounted_.emplace(place, Mounted{item, kind});
    return item;
}

void ThreadView::unmount(int place)
{
    const auto mounted = mounted_.find(place);
    // A place without an item is fine: removeRows() passes its whole range, mounted or not.
    if (mounted == mounted_.end())
        return;
    mounted->second.item->setVisible(false);
    unused_.emplace(mounted->second.kind, mounted->second.item);
    mounted_.erase(mounted);
}

// Someone types in it, or has opened something of it.
bool ThreadView::isHeld(const QQuickItem* item) const
{
    const QQuickItem* const focused = window() ? window()->activeFocusItem() : nullptr;
    return focused && item->isAncestorOf(focused);
}

void ThreadView::place(double position)
{
    // With 200 of content in a height of 640, all rows are moved down by 440.
    const double slack = std::max(0.0, height() - total_); // few rows sit at the bottom
    for (const auto& [place, mounted] : mounted_)
        mounted.item->setPosition(
            {std::round((width() - mounted.item->width()) / 2), std::round(offsets_[place] - position + slack)});
    position_ = position;
    Q_EMIT moved();
}

void ThreadView::scrollBy(qreal distance)
{
    const double position = std::clamp(position_ + distance, 0.0, end());
    // Any step upwards stops following. Downwards, a view that follows may be 32 short of the end,
    // as it can be in a glide; one that had left must come within 1.
    atEnd_ = distance >= 0 && position >= end() - (atEnd_ ? nearEnd : 1);
    if (atEnd_)
        missed_ = 0;
    behind_ = 0;
    position_ = position;
    // Offsets are from the last layout. If the number of rows has changed since, they don't fit
    // and the anchor is left alone.
    if (!heights_.empty() && offsets_.size() == heights_.size() + 1) {
        topRow_ = rowAt(position);
        topGap_ = position - offsets_[topRow_];
    }
    polish();
}

void ThreadView::scrollTo(qreal start)
{
    // Takes the same share that start() gives: 0.5 of a total of 2000 is position 1000. scrollBy()
    // keeps it in range.
    scrollBy(start * total_ - position_);
}

void ThreadView::scrollToEnd()
{
    atEnd_ = true;
    missed_ = 0;
    // Drops what the wheel still had to go, or it would pull the view on after the jump.
    toGo_ = 0;
    polish();
}

void ThreadView::show(const QString& id)
{
    const qreal y = yOf(id);
    // An id that isn't found gives NaN, and the view stays where it is.
    if (!std::isnan(y))
        scrollBy(y - height() / 5);
}

qreal ThreadView::yOf(const QString& id) const
{
    const std::string wanted = id.toStdString();
    // Goes by the offsets, so no row is found before the first layout.
    for (std::size_t place = 0; place + 1 < offsets_.size(); ++place)
        if (static_cast<const ThreadRow*>(rows_->row(static_cast<int>(place)).get())->id == wanted)
            return offsets_[place] - position_ + std::max(0.0, height() - total_);
    return std::numeric_limits<qreal>::quiet_NaN();
}

void ThreadView::wheelEvent(QWheelEvent* event)
{
    // Devices that report pixels are followed directly; notches are added up and eased over the
    // next frames.
    if (!event->pixelDelta().isNull()) {
        scrollBy(-event->pixelDelta().y());
    } else {
        // The clock starts only from rest, so the first step doesn't count the time before it, and
        // later notches don't disturb a running one.
        if (toGo_ == 0)
            frame_.start();
        // Qt gives 120 for a notch, positive when turned upwards: one notch down adds 90.
        toGo_ -= event->angleDelta().y() / 120.0 * wheelStep;
        if (toGo_ < 0)
            atEnd_ = false; // one notch upwards, and nothing pulls the text away any more
        window()->update();
    }
    event->accept();
}

void ThreadView::keyPressEvent(QKeyEvent* event)
{
    switch (event->key()) {
    case Qt::Key_Up: return scrollBy(-lineHeight * 2);
    case Qt::Key_Down: return scrollBy(lineHeight * 2);
    case Qt::Key_PageUp: return scrollBy(-height() * 0.9);
    case Qt::Key_PageDown: return scrollBy(height() * 0.9);
    case Qt::Key_Home: return scrollTo(0);
    case Qt::Key_End: return scrollToEnd();
    // Lets the parent item have the keys that aren't used here.
    default: event->ignore();
    }
}

// A part of the rest in each frame: quick at first, soft at the end, whatever the frame rate.
void ThreadView::moveOn()
{
    if (toGo_ == 0 && behind_ == 0)
        return;
    // After a frame of 16 milliseconds about 30 percent of the rest is done. A frame counts as 8
    // at least, so very short ones still move.
    const double part = 1 - std::exp(-static_cast<double>(std::max<qint64>(frame_.restart(), 8)) / 45);
    // Takes the last part below 1 whole, or the rest would shrink forever and frames never stop.
    const auto step = [part](double rest) { return std::abs(rest) < 1 ? rest : rest * part; };
    if (behind_ != 0) {
        const double moved = step(behind_);
        behind_ -= moved;
        // Needs no layout: the rows down to the end were mounted when the glide began.
        place(position_ + moved);
    }
    if (toGo_ != 0) {
        const double moved = step(toGo_);
        toGo_ -= moved;
        scrollBy(moved);
    }
    if (toGo_ != 0 || behind_ != 0)
        window()->update();
}

// Outwards from the view, one after the other, and never for long.
void ThreadView::measureNext()
{
    if (!isVisible() || toGo_ != 0 || behind_ != 0 || mounted_.empty())
        return;
    QElapsedTimer worked;
    worked.start();
    const int count = static_cast<int>(heights_.size());
    // The places are sorted, so these are the first ones outside everything that is mounted.
    int above = mounted_.begin()->first - 1, below = mounted_.rbegin()->first + 1;
    bool changed = false;
    // Looked at between rows, so a single slow row may take longer than the limit.
    while (worked.elapsed() < idleWork) {
        while (above >= 0 && heights_[above].isKnown)
            --above;
        while (below < count && heights_[below].isKnown)
            ++below;
        if (above < 0 && below >= count)
            break;
        // With top row 10, row 6 above is 4 away and row 15 below is 5, so 6 is next. Equal
        // distances go to the row above.
        const bool isAboveNearer = below >= count || (above >= 0 && topRow_ - above <= below - topRow_);
        const int place = isAboveNearer ? above : below;
        QQuickItem* const item = mount(place);
        if (!item)
            return;
        item->setWidth(rowWidth());
        const auto height = static_cast<float>(item->implicitHeight());
        changed |= std::exchange(heights_[place], {height, true}).height != height;
        // Gives the item back at once, so the next row of this kind can use it.
        unmount(place);
    }
    // New heights need a layout, which starts the pause again itself; otherwise it is started here
    // while rows remain.
    if (changed)
        polish();
    else if (above >= 0 || below < count)
        idle_.start(idlePause);
}

void ThreadView::componentComplete()
{
    QQuickItem::componentComplete();
    polish();
}

void ThreadView::geometryChange(const QRectF& now, const QRectF& before)
{
    QQuickItem::geometryChange(now, before);
    // Heights depend on the width alone, so a change of height keeps them.
    if (now.width() != before.width())
        forgetHeights();
    isPlaced_ = false; // the end is followed at once
    polish();
}

void ThreadView::itemChange(ItemChange change, const ItemChangeData& data)
{
    // The window is null when the item leaves a scene. The connection is unique, so coming back to
    // the same window doesn't move the view twice in a frame.
    if (change == ItemSceneChange && data.window)
        connect(data.window, &QQuickWindow::afterAnimating, this, &ThreadView::moveOn, Qt::UniqueConnection);
    QQuickItem::itemChange(change, data);
}

} // namespace korvo::views
