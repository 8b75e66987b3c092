/*
 * Keeps the events of sessions in SQL tables, with a cursor for each session that says how far
 * they can be read. `takeInPages` starts from the saved cursor, stores the events that
 * `CursorTable` finds new and moves the cursor last. `readEvents` stops at that cursor, so rows
 * beyond it stay unseen. `EventReader` turns rows into a page that owns its bytes. Nothing here
 * opens a transaction: when `takeInPages` fails, its caller has to undo the rows already written.
 */
#include "client/store/SavedEvents.h"

#include "core/records/replica/CursorTable.h"

namespace korvo {
namespace {

using core::SessionEvent;
using core::SessionTarget;

constexpr Sql selectCursor = "SELECT sequence FROM cursors WHERE target=?";
constexpr Sql writeCursor = "INSERT INTO cursors(target,sequence) VALUES(?,?) "
                            "ON CONFLICT(target) DO UPDATE SET sequence=excluded.sequence";

constexpr Sql selectFirst = "SELECT sequence,message,kind,data FROM events WHERE target=? AND sequence>? "
                            "AND sequence<=? ORDER BY sequence LIMIT ?";
constexpr Sql selectLast = "SELECT sequence,message,kind,data FROM events WHERE target=? AND sequence>? "
                           "AND sequence<=? ORDER BY sequence DESC LIMIT ?";
constexpr Sql insertEvent = "INSERT OR REPLACE INTO events(target,sequence,message,kind,data) VALUES(?,?,?,?,?)";

} // namespace

// Gathers the bytes of a page first: they move while it grows.
class EventReader {
public:
    explicit EventReader(const SessionTarget& target) : target_(target) {}

    Outcome add(const StoreStatement& row)
    {
        const std::int64_t kind = row.columnInteger(2);
        const auto message = core::MessageId::from(row.columnBlob(1));
        // One bad row fails the whole read instead of leaving a hole in the page.
        if (kind < 1 || kind > SessionEvent::recordData || !message)
            return Error::CorruptStorage;
        const Bytes data = row.columnBlob(3);
        page_.events_.push_back({.target = target_,
                                 .sequence = static_cast<std::uint64_t>(row.columnInteger(0)),
                                 .message = *message,
                                 .kind = static_cast<std::uint32_t>(kind)});
        page_.data_.insert(page_.data_.end(), data.begin(), data.end());
        // Only the end is noted, since a span taken now would dangle once `data_` grows.
        ends_.push_back(page_.data_.size());
        return {};
    }

    EventPage finish(std::uint64_t boundary, bool newestFirst)
    {
        // Data of 5, 0 and 7 bytes gave the ends 5, 5 and 12, hence the spans 0 to 5, an empty
        // one, and 5 to 12.
        std::size_t begin = 0;
        for (std::size_t i = 0; i < ends_.size(); ++i) {
            page_.events_[i].data = Bytes(page_.data_).subspan(begin, ends_[i] - begin);
            begin = ends_[i];
        }
        // Only now, because `ends_` follows the order of the rows.
        if (newestFirst)
            std::ranges::reverse(page_.events_);
        page_.boundary = boundary;
        // A moved vector keeps its buffer, so the spans stay valid. The reader is used up by this.
        return std::move(page_);
    }

private:
    // Not a copy: the target must outlive the reader.
    const SessionTarget& target_;
    EventPage page_;
    std::vector<std::size_t> ends_;
};

Result<std::uint64_t> savedCursor(Store& store, const SessionTarget& target)
{
    auto row = TRY(store.prepare(selectCursor, target.bytes()));
    return TRY(row.step()) ? static_cast<std::uint64_t>(row.columnInteger(0)) : 0;
}

// Writes `to` as it is, even if it is lower; callers see to the order.
Outcome moveCursor(Store& store, const SessionTarget& target, std::uint64_t to)
{
    TRY(store.execute(writeCursor, target.bytes(), static_cast<std::int64_t>(to)));
    return {};
}

Result<EventPage> readEvents(Store& store, const SessionTarget& target, const EventRange& range)
{
    // Without `through` the cursor is the end. The minimum is taken before the cast below, where
    // UINT64_MAX would turn into -1 and match nothing.
    const std::uint64_t boundary = std::min(TRY(savedCursor(store, target)), range.through.value_or(UINT64_MAX));
    EventReader reader(target);
    if (range.after < boundary) {
        auto rows = TRY(store.prepare(range.newest ? selectLast : selectFirst, target.bytes(),
                                      static_cast<std::int64_t>(range.after), static_cast<std::int64_t>(boundary),
                                      static_cast<std::int64_t>(range.limit)));
        while (TRY(rows.step()))
            TRY(reader.add(rows));
    }
    return reader.finish(boundary, range.newest);
}

Result<std::uint64_t> takeInPages(Store& store, const SessionTarget& target, std::span<const ByteVector> pages)
{
    const std::uint64_t before = TRY(savedCursor(store, target));
    core::CursorTable cursors;
    TRY(cursors.bind(target, before));
    // Used again for each page, so a page's events are stored before the next is read.
    std::array<SessionEvent, core::maximumBatchEvents> room;
    for (const ByteVector& page : pages) {
        const std::span<const SessionEvent> events = TRY(core::readEventBatch(page, room));
        core::CursorTable::Work uncounted;
        const std::uint32_t isNew = TRY(cursors.apply(target.host, events, uncounted));
        for (std::size_t i = 0; i < events.size(); ++i) {
            const SessionEvent& event = events[i];
            // Bit i stands for event i: with 0b1100 the first two are passed over and the next two
            // stored.
            if (isNew >> i & 1)
                TRY(store.execute(insertEvent, target.bytes(), static_cast<std::int64_t>(event.sequence),
                                  event.message.bytes(), event.kind, event.data));
        }
    }
    const std::uint64_t after = TRY(cursors.cursor(target));
    if (after != before)
        TRY(moveCursor(store, target, after));
    return after;
}

} // namespace korvo
