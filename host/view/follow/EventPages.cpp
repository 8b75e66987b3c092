/*
 * Reads a session's stored events after a cursor and packs them into one encoded batch. The bounds
 * of the history come first, since they settle whether the cursor is valid, pruned or already at
 * the end. Rows then go through a filler that decodes them until a limit is reached, and the
 * result is checked for holes before it is encoded into the arena. Time is recorded for failed
 * reads too, bytes only for batches that were written. The answer for a pruned history is written
 * separately, from the same bounds.
 */
#include "host/view/follow/EventPages.h"

#include "base/Clock.h"
#include "core/protocol/SessionPages.h"
#include "core/records/EventBatchWriter.h"
#include "database/Store.h"
#include "host/request/Reply.h"
#include "host/request/figures/ServiceFigures.h"
#include "host/request/figures/StageTimes.h"
#include "host/view/SessionTexts.h"

#include <limits>

namespace korvo::host {
namespace {

constexpr Sql selectBounds = "SELECT cursor,retained_from,incarnation FROM sessions WHERE id=?";
constexpr Sql selectEvents = "SELECT sequence,kind,data,message FROM events WHERE session=? AND incarnation=? AND "
                             "sequence>? ORDER BY sequence LIMIT 32";

// Cursors are unsigned here but signed in the database, so a greater one would turn negative in a
// query.
constexpr std::uint64_t greatestCursor = std::numeric_limits<std::int64_t>::max();

// The number that stands for a stored kind in the batch. A kind not listed here is taken for
// damage to the store, not skipped.
Result<std::uint32_t> codeOfKind(std::string_view kind)
{
    if (kind == "terminal")
        return 1;
    if (kind == "lifecycle")
        return 4;
    if (kind == "structured")
        return core::SessionEvent::recordData;
    return Error::CorruptStorage;
}

// Of the bytes that a text in Base64 stands for, before it is read.
Result<std::size_t> decodedSize(std::string_view text)
{
    if (text.size() % 4 != 0)
        return Error::InvalidPadding;
    // Four characters stand for three bytes, less one for each sign of padding. A text ending in
    // two passes both tests: 4 characters give 3 - 1 - 1 = 1 byte, and with a single sign 2.
    return text.size() / 4 * 3 - text.ends_with('=') - text.ends_with("==");
}

// Gathers events until a page is full.
class PageFiller {
public:
    // Keeps a reference, so the session must outlive the filler.
    explicit PageFiller(const core::SessionTarget& session) : session_(session) {}

    // False when there's no room for this one any more.
    Result<bool> take(const StoreStatement& row)
    {
        const std::string_view text = row.columnText(2);
        const std::size_t size = TRY(decodedSize(text));
        // Made for measuring: its data has the right length but not yet the right bytes. The
        // length is capped so that the view stays inside the buffer; a text that is too long is
        // refused just below.
        const core::SessionEvent event{.target = session_,
                                       .sequence = static_cast<std::uint64_t>(row.columnInteger(0)),
                                       .message = {},
                                       .kind = TRY(codeOfKind(row.columnText(1))),
                                       .data = Bytes(data_).first(std::min(size, data_.size()))};
        // Ends the page at whichever comes first: the number of events, the buffer or the size of
        // the encoded batch. Nothing has been changed by then, so the events taken before remain a
        // valid page.
        if (count_ == events_.size() || size > data_.size() || size_ + core::sizeInBatch(event) > core::maximumBatchSize)
            return false;
        core::SessionEvent& taken = events_[count_] = event;
        // Decoded right behind the data of the events before it, which keep pointing to their own
        // parts of the buffer.
        taken.data = TRY(readBase64(text, MutableBytes(data_).subspan(dataSize_)));
        const auto message = core::MessageId::from(row.columnBlob(3));
        if (!message)
            return Error::CorruptStorage;
        taken.message = *message;
        // The counters move only after everything in the row has been read, so an event that
        // failed halfway isn't among events().
        dataSize_ += size;
        size_ += core::sizeInBatch(taken);
        ++count_;
        return true;
    }

    // The events point into the filler's buffer and are good only as long as it lives.
    std::span<const core::SessionEvent> events() const { return std::span(events_).first(count_); }
    std::size_t dataSize() const { return dataSize_; }

private:
    const core::SessionTarget& session_;
    std::array<core::SessionEvent, core::maximumBatchEvents> events_;
    std::size_t count_ = 0;
    std::array<Byte, core::maximumBatchSize> data_;
    std::size_t dataSize_ = 0;
    // Starts with the head of the batch, so that the limit holds for the whole of what is encoded.
    std::size_t size_ = core::batchHeadSize;
};

// Clients take no page with a hole in it, so a history with one can't be read past it.
Outcome checkWhole(std::span<const core::SessionEvent> events, std::uint64_t after, const HistoryBounds& history)
{
    // After cursor 7 the events must be 8, 9 and so on. The cursor is counted up on the way.
    for (const core::SessionEvent& event : events)
        if (event.sequence != ++after)
            return Error::CorruptStorage;
    // No events although newer ones should exist is a hole as well. That also catches a first
    // event too large for any page, which would otherwise give the client the same empty page
    // again and again.
    return events.empty() && after < history.newest ? Error::CorruptStorage : Outcome();
}

} // namespace

Result<HistoryBounds> readHistoryBounds(Store& store, const core::SessionTarget& session, std::uint64_t after)
{
    if (after > greatestCursor)
        return Error::InvalidCursor;
    const std::string id = session.session.text();
    auto row = TRY(store.prepare(selectBounds, id));
    // An unknown session and another run of a known one get the same answer.
    if (!TRY(row.step()) || row.columnText(2) != session.incarnation.text())
        return Error::WrongTarget;
    const std::int64_t newest = row.columnInteger(0);
    const std::int64_t retainedFrom = row.columnInteger(1);
    // The first retained is at least 1, so taking one off below can't go under zero.
    if (newest < 0 || retainedFrom < 1)
        return Error::CorruptStorage;
    // A cursor past the newest event can't have come from this history.
    if (after > static_cast<std::uint64_t>(newest))
        return Error::InvalidCursor;
    // The last pruned is the one before the first retained: if 11 is the first kept, 10 is pruned.
    return HistoryBounds{static_cast<std::uint64_t>(newest), static_cast<std::uint64_t>(retainedFrom - 1)};
}

Result<EventPage> EventPages::read(const core::SessionTarget& session, std::uint64_t after, Arena& arena) const
{
    const std::int64_t start = clock_.monotonicNanoseconds();
    // In a function of its own, so that an early return from any step still comes to the timing
    // below.
    const auto page = [&]() -> Result<EventPage> {
        const HistoryBounds history = TRY(readHistoryBounds(store_, session, after));
        // Both cases give a page without a batch and with the cursor unmoved. The caller tells
        // them apart by the history.
        if (history.arePruned(after) || after == history.newest)
            return EventPage{.batch = {}, .cursor = after, .history = history};

        PageFiller filler(session);
        const std::string id = session.session.text();
        const std::string run = session.incarnation.text();
        auto rows = TRY(store_.prepare(selectEvents, id, run, static_cast<std::int64_t>(after)));
        // The body is empty because take() does the work. The loop ends with the rows or with the
        // first event that has no room; that one is read again from the next cursor.
        while (TRY(rows.step()) && TRY(filler.take(rows))) {
        }
        const auto events = filler.events();
        TRY(checkWhole(events, after, history));
        // In the arena, because the batch is handed out and the filler ends with this function.
        Byte* const room = arena.tryArray<Byte>(core::maximumBatchSize);
        if (!room)
            return Error::OutOfMemory;
        const Bytes batch = TRY(core::writeEventBatch(events, {room, core::maximumBatchSize}));
        // Counted only for a batch that was written: the decoded data on one side, the encoded
        // batch on the other.
        bytes_.historySource += filler.dataSize();
        bytes_.historyStream += batch.size();
        // There is a last event: the cursor was below the newest, and checkWhole() refuses an
        // empty page in that case.
        return EventPage{.batch = batch, .cursor = events.back().sequence, .history = history};
    }();
    // A page without events counts as a success too.
    times_.add(Stage::syncEncode, page ? StageOutcome::success : StageOutcome::failure, start,
               clock_.monotonicNanoseconds());
    return page;
}

Result<std::string_view> writeHistoryPruned(Arena& arena, std::optional<std::string_view> request,
                                            const core::SessionTarget& session, std::uint64_t after,
                                            const HistoryBounds& history)
{
    json::Writer writer(arena);
    writer.beginObject().member("id", request).member("ok", false).member("error", errorName(Error::HistoryPruned));
    // Adds its members to the object that is already open. With 10 pruned the client is told to
    // start again after 10, and that 11 is the first it can get.
    json::writeMembers(writer, PrunedHistory{.target = textsOf(session),
                                             .resetAfter = history.pruned,
                                             .requestedAfter = after,
                                             .firstRetained = history.pruned + 1});
    return writer.endObject().finish();
}

} // namespace korvo::host
