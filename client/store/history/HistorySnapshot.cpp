/*
 * Reads a saved history as it stood at one cursor, while newer records may still be added to it.
 * takeSnapshot() notes the current generation and its cursor; later calls pass that snapshot back.
 * Reader does the queries: lookups of items and revisions stop at upperCursor, and text, name and
 * detail are then read for the exact revision that was found. check() has to come first in the
 * same database read, because the other reads do not test whether the generation is still there.
 * The functions in namespace history offer the same reads to the search.
 */
#include "client/store/history/HistorySnapshot.h"

#include "base/Text.h"
#include "client/store/history/HistoryBuild.h"
#include "client/store/history/HistoryMemory.h"
#include "core/records/history/HistoryCursor.h"
#include "localization/texts/storage.h"

namespace korvo {
namespace {

using core::HistoryEntry;
using core::HistoryPosition;
using core::ItemId;

constexpr std::size_t nameSize = 1024;
constexpr std::size_t previewSize = 4096;
// Lies beyond the positions of stored items, so the strict less-than in selectOlder starts with
// the newest one.
constexpr HistoryPosition furthest{INT64_MAX, UINT32_MAX};

constexpr Sql selectSnapshot = "SELECT g.id,g.cursor,g.checkpoint FROM history_heads h JOIN history_generations g "
                               "ON g.id=h.generation WHERE h.target=?1 AND g.target=?1 AND g.state=1";

// Positions compare by sequence, then by line: (7,2) comes before (7,5), and that before (8,0).
// The comparison is strict, so the position passed in is itself left out. The second bound hides
// items that began after the snapshot.
constexpr Sql selectOlder = "SELECT id,first_sequence,first_line FROM history_items WHERE generation=? AND "
                            "(first_sequence,first_line)<(?,?) AND first_sequence<=? "
                            "ORDER BY first_sequence DESC,first_line DESC";
constexpr Sql selectNewer = "SELECT id,first_sequence,first_line FROM history_items WHERE generation=? AND "
                            "(first_sequence,first_line)>(?,?) AND first_sequence<=? ORDER BY first_sequence,first_line";

// The newest revision that the snapshot shows.
constexpr Sql selectEntry = "SELECT header FROM history_revisions WHERE generation=? AND id=? AND sequence<=? "
                            "ORDER BY sequence DESC,line DESC LIMIT 1";
constexpr Sql selectItem = "SELECT r.header,m.labels,substr(m.name,1,?),m.record FROM history_revisions r "
                           "JOIN history_metadata m ON m.digest=r.metadata WHERE r.generation=? AND r.id=? AND "
                           "r.sequence<=? ORDER BY r.sequence DESC,r.line DESC LIMIT 1";
constexpr Sql selectName = "SELECT substr(m.name,?,?),length(m.name) FROM history_revisions r JOIN history_metadata m "
                           "ON m.digest=r.metadata WHERE r.generation=? AND r.id=? AND r.sequence=? AND r.line=?";
constexpr Sql selectDetail = "SELECT substr(m.detail,?,?),length(m.detail) FROM history_revisions r "
                             "JOIN history_metadata m ON m.digest=r.metadata WHERE r.generation=? AND r.id=? AND r.sequence=? AND r.line=?";

// From the piece on in which the window begins.
constexpr Sql selectPieces =
    "SELECT offset,data FROM history_text WHERE generation=?1 AND id=?2 AND epoch_sequence=?3 AND epoch_line=?4 AND "
    "offset<?6 AND offset>=(SELECT MAX(offset) FROM history_text WHERE generation=?1 AND id=?2 AND epoch_sequence=?3 "
    "AND epoch_line=?4 AND offset<=?5) ORDER BY offset";
// BETWEEN takes in both ends, so a gap exactly at the end of the window is reported too. The last
// condition leaves out gaps noted after the revision that is being read.
constexpr Sql selectTextGaps =
    "SELECT DISTINCT offset FROM history_text_gaps WHERE generation=? AND id=? AND epoch_sequence=? AND epoch_line=? "
    "AND offset BETWEEN ? AND ? AND (sequence,line)<=(?,?) ORDER BY offset";

// A gap counts when it ends after the given cursor, even if it began before: after 10, a gap from
// 8 through 12 is listed and one from 5 through 10 is not.
constexpr Sql selectGaps = "SELECT after_cursor,through_cursor,reason FROM history_gaps WHERE generation=? AND "
                           "through_cursor>? AND through_cursor<=? ORDER BY after_cursor LIMIT ?";

// Clamps to the signed range of SQL integers. A plain cast would turn UINT64_MAX into -1, and a
// bound meant to admit everything would admit nothing.
std::int64_t number(std::uint64_t value)
{
    return static_cast<std::int64_t>(std::min<std::uint64_t>(value, INT64_MAX));
}

// For names and previews that were cut at a fixed size: a character broken by the cut is dropped,
// and bytes that still are not UTF-8 give way to a localized message.
std::string shownText(std::string_view bytes)
{
    const auto whole = history::wholeCharacters(bytes);
    return whole ? std::string(*whole) : texts::savedTextUndecodable();
}

// Reads of one snapshot, in one transaction.
class Reader {
public:
    Reader(Store& store, const HistorySnapshot& snapshot)
        : store_(store), snapshot_(snapshot), key_(snapshot.generation.lowerText())
    {
    }

    Outcome check()
    {
        const HistoryProgress progress =
            TRY(readHistoryProgress(store_, snapshot_.generation, snapshot_.target));
        // The history may have moved on since, but not back: a snapshot at 50 holds while progress
        // is at 80 and counts as pruned when it is at 40.
        return progress.published && progress.cursor >= snapshot_.upperCursor ? Outcome() : Error::HistoryPruned;
    }

    Result<std::optional<HistoryEntry>> entry(const ItemId& id)
    {
        auto row = TRY(store_.prepare(selectEntry, key(), id.bytes(), upper()));
        if (!TRY(row.step()))
            return std::nullopt;
        return TRY(readEntry(asText(row.columnBlob(0)), snapshot_.target));
    }

    // The places of items in their order, nearest to the position first.
    Result<StoreStatement> places(bool older, const HistoryPosition& from)
    {
        return store_.prepare(older ? selectOlder : selectNewer, key(), number(from.sequence), from.line, upper());
    }

    // Counts items of whatever kind, so under onlyMessage a link may lead to a page without a
    // message.
    Result<bool> hasMore(bool older, const HistoryPosition& from)
    {
        return TRY(places(older, from)).step();
    }

    Result<HistoryItem> item(const ItemId& id, bool withRecord)
    {
        HistoryItem item;
        {
            // Column bytes belong to the statement, so what is needed is copied out before this
            // block ends it and text() prepares its own.
            auto row = TRY(store_.prepare(selectItem, static_cast<std::int64_t>(nameSize), key(), id.bytes(), upper()));
            if (!TRY(row.step()))
                return Error::InvalidStoredItem;
            item.entry = TRY(readEntry(asText(row.columnBlob(0)), snapshot_.target));
            // The header carries its own id, which has to agree with the row it was found under.
            if (item.entry.id != id)
                return Error::InvalidStoredItem;
            item.labels = TRY(readLabels(asText(row.columnBlob(1))));
            item.name = shownText(asText(row.columnBlob(2)));
            if (const Bytes record = withRecord ? row.columnBlob(3) : Bytes(); !record.empty())
                item.record.assign(record.begin(), record.end());
        }
        item.preview = shownText(TRY(text(item.entry, 0, previewSize)).text);
        return item;
    }

    // Up to `limit` items from a position on; whether there are more.
    Result<bool> collect(std::vector<HistoryItem>& items, bool older, const HistoryPosition& from, std::size_t limit,
                         const HistoryRange& range)
    {
        auto found = TRY(places(older, from));
        while (TRY(found.step())) {
            // Tested after the step, so reaching this with a full list proves that one more row
            // exists, and that row is not loaded. With a limit of 20, the 21st row returns true;
            // exactly 20 rows end the loop and return false.
            if (items.size() == limit)
                return true;
            HistoryItem next = TRY(item(TRY(ItemId::from(found.columnBlob(0))), range.withRecords));
            // The kind is known from the labels, so items of other kinds are loaded before they
            // are passed over, and they do not count toward the limit.
            if (!range.onlyMessage || next.labels.kind == ProviderRecordKind::Message)
                items.push_back(std::move(next));
        }
        return false;
    }

    Result<HistoryPage> page(const HistoryRange& range)
    {
        // The limit in the range is still checked below, even where onlyMessage replaces it by 1.
        const std::size_t limit = range.onlyMessage ? 1 : range.limit;
        if (range.limit < 1 || range.limit > SavedHistory::mostItems || (range.before && range.after))
            return Error::InvalidArgument;
        const bool older = !range.after;
        HistoryPage page;
        const bool more =
            TRY(collect(page.items, older, older ? range.before.value_or(furthest) : *range.after, limit, range));
        // A page runs from newest to oldest, but selectNewer starts with the item nearest to the
        // position, which is the oldest.
        if (!older)
            std::ranges::reverse(page.items);
        // The links are taken from the first and last item, so an empty page has none.
        if (page.items.empty())
            return page;

        const HistoryPosition oldest = page.items.back().entry.first, newest = page.items.front().entry.first;
        // What collect() found out answers for the direction it read in. The other direction needs
        // a query, and so do both under onlyMessage, where the rows passed over make that answer
        // unfit.
        const bool hasOlder = older && !range.onlyMessage ? more : TRY(hasMore(true, oldest));
        // A page without before or after starts at the newest item of the snapshot, so nothing
        // newer is left to ask for. With items at 1 to 10, a limit of 3 and before at 8, the page
        // holds 7, 6 and 5, nextBefore is 5 and nextAfter is 7.
        const bool hasNewer = !older && !range.onlyMessage ? more
            : range.before || range.onlyMessage            ? TRY(hasMore(false, newest))
                                                           : false;
        if (hasOlder)
            page.nextBefore = oldest;
        if (hasNewer)
            page.nextAfter = newest;
        return page;
    }

    Result<std::vector<HistoryItem>> around(std::uint64_t sequence, std::size_t before, std::size_t after)
    {
        if (before < 1 || before + after > SavedHistory::mostItems)
            return Error::InvalidArgument;
        // The highest line makes the older half include items that began at the sequence itself,
        // and the newer half start behind it. Both halves use this position, so no item lands in
        // both.
        const HistoryPosition last{std::min<std::uint64_t>(sequence, INT64_MAX), UINT32_MAX};
        std::vector<HistoryItem> items, newer;
        TRY(collect(items, true, last, before, {}));
        // Unlike page(), the result runs from oldest to newest. For sequence 40 with two on each
        // side, items at 30, 40, 41 and 50 come back in that order.
        std::ranges::reverse(items);
        if (after != 0)
            TRY(collect(newer, false, last, after, {}));
        std::ranges::move(newer, std::back_inserter(items));
        return items;
    }

    Result<std::vector<HistoryGap>> gaps(std::uint64_t after, std::size_t limit)
    {
        if (limit < 1 || limit > SavedHistory::mostItems)
            return Error::InvalidArgument;
        std::vector<HistoryGap> gaps;
        auto rows = TRY(store_.prepare(selectGaps, key(), number(after), upper(), static_cast<std::int64_t>(limit)));
        while (TRY(rows.step())) {
            const std::int64_t reason = rows.columnInteger(2);
            if (reason < 0 || reason > static_cast<int>(HistoryGapReason::incompleteRecord))
                return Error::InvalidStoredItem;
            gaps.push_back({static_cast<std::uint64_t>(rows.columnInteger(0)),
                            static_cast<std::uint64_t>(rows.columnInteger(1)), static_cast<HistoryGapReason>(reason)});
        }
        return gaps;
    }

    Result<HistoryText> text(const HistoryEntry& entry, std::uint64_t offset, std::size_t limit)
    {
        // An offset right at the end is allowed and gives an empty window without a next.
        if (offset > entry.textBytes)
            return Error::InvalidArgument;
        // The entry's length is the limit, so text added by later revisions stays out. With 10000
        // bytes and a limit of 4096, offset 0 ends at 4096 with next set, and offset 8192 ends at
        // 10000 without one.
        const std::uint64_t end = std::min<std::uint64_t>(offset + limit, entry.textBytes);
        HistoryText window;
        if (offset < end)
            window.text = TRY(pieces(entry, offset, end));
        if (end < entry.textBytes)
            window.next = end;

        auto rows = TRY(store_.prepare(selectTextGaps, key(), entry.id.bytes(), number(entry.epoch.sequence),
                                       entry.epoch.line, number(offset), number(end), number(entry.revision.sequence),
                                       entry.revision.line));
        while (TRY(rows.step()))
            window.gaps.push_back(static_cast<std::uint64_t>(rows.columnInteger(0)));
        return window;
    }

    Result<HistoryText> field(const HistoryEntry& entry, Sql sql, std::uint64_t offset, std::size_t limit)
    {
        // Leaves room for the + 1 below, which is there because substr in SQL counts from 1.
        if (offset >= INT64_MAX)
            return Error::InvalidArgument;
        auto row = TRY(store_.prepare(sql, number(offset + 1), static_cast<std::int64_t>(limit), key(),
                                      entry.id.bytes(), number(entry.revision.sequence), entry.revision.line));
        // The revision is looked up by its exact sequence and line, so a missing row means that it
        // is gone since the entry was read.
        if (!TRY(row.step()))
            return Error::HistoryPruned;
        const std::uint64_t length = static_cast<std::uint64_t>(row.columnInteger(1));
        if (offset > length)
            return Error::InvalidArgument;
        HistoryText window{.text = std::string(asText(row.columnBlob(0))), .next = std::nullopt, .gaps = {}};
        // The sum needs substr and length to count bytes, as SQLite does for blobs; for text
        // values it counts characters.
        if (offset + window.text.size() < length)
            window.next = offset + window.text.size();
        return window;
    }

private:
    Bytes key() const { return asBytes(key_); }
    std::int64_t upper() const { return number(snapshot_.upperCursor); }

    Result<std::string> pieces(const HistoryEntry& entry, std::uint64_t offset, std::uint64_t end)
    {
        std::string text;
        auto rows = TRY(store_.prepare(selectPieces, key(), entry.id.bytes(), number(entry.epoch.sequence),
                                       entry.epoch.line, number(offset), number(end)));
        while (TRY(rows.step())) {
            const std::uint64_t place = static_cast<std::uint64_t>(rows.columnInteger(0));
            const std::string_view piece = asText(rows.columnBlob(1));
            // The place in the item's text of the next byte that is wanted.
            const std::uint64_t here = offset + text.size();
            // A piece has to cover that byte. One that starts later leaves a hole, and one that
            // ends at or before it adds nothing.
            if (place > here || place + piece.size() <= here)
                return Error::InvalidStoredItem;
            // Skips what lies before the window and cuts what lies behind it. From offset 150, a
            // piece at 100 with 100 bytes gives its last 50, and the next has to cover 200.
            text += piece.substr(here - place, end - here);
        }
        // Catches pieces that run out before the end that the entry promises.
        return text.size() == end - offset ? Result<std::string>(std::move(text)) : Error::InvalidStoredItem;
    }

    Store& store_;
    // A reference, so the snapshot has to outlive the reader; the lambdas below hold their own
    // copy for this.
    const HistorySnapshot& snapshot_;
    const std::string key_;
};

Result<std::optional<HistorySnapshot>> takeSnapshot(Store& store, const core::SessionTarget& target)
{
    auto row = TRY(store.prepare(selectSnapshot, target.bytes()));
    // A target without a current generation is no error; it has no snapshot.
    if (!TRY(row.step()))
        return std::nullopt;
    const auto generation = Uuid::read(asText(row.columnBlob(0)));
    if (!generation)
        return Error::InvalidStoredItem;
    // Declared before the cursor, which gives its memory back here when it is destroyed. The
    // checkpoint is read just to learn whether a partial record was left over, and the memory
    // resource bounds what that may take.
    HistoryMemory memory;
    core::HistoryCursor cursor(memory);
    TRY(core::readCheckpoint(row.columnBlob(2), target, cursor));
    return HistorySnapshot{.target = target,
                           .generation = *generation,
                           .upperCursor = static_cast<std::uint64_t>(row.columnInteger(1)),
                           .hasPartialRecord = !cursor.stream.partial.empty()};
}

// Ends the window with a whole character, if it ends with part of one.
void endWithCharacter(HistoryText& window, std::uint64_t offset)
{
    // Without a next the field ends here, and its last bytes are kept as they are.
    if (!window.next)
        return;
    // A UTF-8 character has at most 4 bytes, so a cut one leaves at most 3 to drop. If 100 bytes
    // end with 2 bytes of a longer character, 98 stay and next moves back by 2. A window that is
    // not UTF-8 after these tries is left unchanged.
    for (std::size_t less = 0; less < 4 && less <= window.text.size(); ++less) {
        const std::string_view whole = std::string_view(window.text).substr(0, window.text.size() - less);
        if (!isUtf8(whole))
            continue;
        window.text.resize(whole.size());
        window.next = offset + whole.size();
        // Gaps behind the new end fall into the window that starts at next, and are reported
        // there.
        std::erase_if(window.gaps, [&](std::uint64_t gap) { return gap > *window.next; });
        return;
    }
}

} // namespace

Task<std::optional<HistorySnapshot>> SavedHistory::snapshot(core::SessionTarget target)
{
    return database_.read([target](Store& store) { return takeSnapshot(store, target); });
}

Task<HistoryPage> SavedHistory::page(HistorySnapshot snapshot, HistoryRange range)
{
    // Captures copies, as the read may run after the caller's arguments are gone.
    return database_.read([=](Store& store) -> Result<HistoryPage> {
        Reader reader(store, snapshot);
        TRY(reader.check());
        return reader.page(range);
    });
}

Task<std::vector<HistoryItem>> SavedHistory::around(HistorySnapshot snapshot, std::uint64_t sequence,
                                                    std::size_t before, std::size_t after)
{
    return database_.read([=](Store& store) -> Result<std::vector<HistoryItem>> {
        Reader reader(store, snapshot);
        TRY(reader.check());
        return reader.around(sequence, before, after);
    });
}

Task<std::vector<HistoryGap>> SavedHistory::gaps(HistorySnapshot snapshot, std::uint64_t after, std::size_t limit)
{
    return database_.read([=](Store& store) -> Result<std::vector<HistoryGap>> {
        Reader reader(store, snapshot);
        TRY(reader.check());
        return reader.gaps(after, limit);
    });
}

Task<std::optional<HistoryEntry>> SavedHistory::entry(HistorySnapshot snapshot, ItemId id)
{
    return database_.read([=](Store& store) -> Result<std::optional<HistoryEntry>> {
        TRY(history::check(store, snapshot));
        return history::entry(store, snapshot, id);
    });
}

Task<HistoryText> SavedHistory::content(HistorySnapshot snapshot, ItemId id, HistoryField field, std::uint64_t offset)
{
    return database_.read([=](Store& store) -> Result<HistoryText> {
        TRY(history::check(store, snapshot));
        const auto entry = TRY(history::entry(store, snapshot, id));
        if (!entry)
            return Error::HistoryPruned;
        HistoryText window = TRY(history::text(store, snapshot, *entry, field, offset, mostText));
        // Trimmed here and not in history::text(), as the search works on raw windows that
        // overlap.
        endWithCharacter(window, offset);
        return window;
    });
}

namespace history {

Outcome check(Store& store, const HistorySnapshot& snapshot)
{
    return Reader(store, snapshot).check();
}

Result<std::optional<HistoryEntry>> entry(Store& store, const HistorySnapshot& snapshot, const ItemId& id)
{
    return Reader(store, snapshot).entry(id);
}

Result<std::optional<HistoryEntry>> next(Store& store, const HistorySnapshot& snapshot,
                                         std::optional<HistoryPosition> before)
{
    // Takes the place of the nearest older item first, then its newest revision within the
    // snapshot. No older item gives nullopt, which ends a search.
    Reader reader(store, snapshot);
    auto place = TRY(reader.places(true, before.value_or(furthest)));
    if (!TRY(place.step()))
        return std::nullopt;
    return reader.entry(TRY(ItemId::from(place.columnBlob(0))));
}

Result<HistoryText> text(Store& store, const HistorySnapshot& snapshot, const HistoryEntry& entry, HistoryField field,
                         std::uint64_t offset, std::size_t limit)
{
    Reader reader(store, snapshot);
    if (field == HistoryField::text)
        return reader.text(entry, offset, limit);
    return reader.field(entry, field == HistoryField::name ? selectName : selectDetail, offset, limit);
}

// Drops up to 3 bytes at either end until the rest is UTF-8, trying the smallest cut at the front
// first. Two trailing bytes of a cut character followed by "5" give "5".
std::optional<std::string_view> wholeCharacters(std::string_view bytes)
{
    for (std::size_t first = 0; first <= std::min<std::size_t>(3, bytes.size()); ++first) {
        for (std::size_t last = 0; last <= std::min<std::size_t>(3, bytes.size() - first); ++last) {
            const std::string_view whole = bytes.substr(first, bytes.size() - first - last);
            // An empty rest counts just for empty input. Otherwise bytes that hold no whole
            // character, such as the first two of a three-byte one, would pass as valid empty
            // text.
            if (isUtf8(whole) && (!whole.empty() || bytes.empty()))
                return whole;
        }
    }
    return std::nullopt;
}

} // namespace history

} // namespace korvo
