/*
 * Runs a search as a chain of bounded steps, each a read of the database that starts from a
 * HistorySearch and returns its hits with the search moved on. searchHistory() checks the query
 * and the snapshot, then Step goes from item to item and through the fields text, name and detail
 * of one, window by window. Its place is kept in the search itself, so a step may end in the
 * middle of an item. HistorySearch::text() and read() carry that place through JSON.
 */
#include "client/store/history/HistorySearch.h"

#include "client/store/StoredForms.h"
#include "client/store/history/TextQuery.h"

namespace korvo {
namespace {

constexpr std::size_t mostBytes = 512 * 1024; // a step
constexpr std::size_t mostItems = 32;
constexpr std::size_t longestQuery = 256;
constexpr std::size_t contextSize = 128; // on each side

struct StoredSnapshot {
    StoredTarget target;
    std::string generation;
    std::uint64_t upperCursor = 0;
    bool hasPartialRecord = false;
};

constexpr auto members(Record<StoredSnapshot>)
{
    return record(required("target", &StoredSnapshot::target), required("generation", &StoredSnapshot::generation),
                  required("upperCursor", &StoredSnapshot::upperCursor),
                  required("hasPartialRecord", &StoredSnapshot::hasPartialRecord));
}

struct StoredSearch {
    StoredSnapshot snapshot;
    std::string query;
    bool caseInsensitive = false;
    std::optional<StoredPosition> before;
    std::optional<Base64<core::ItemId>> item;
    HistoryField field{};
    std::uint64_t offset = 0;
    std::string tail; // bytes before the offset that were to be looked at again, as Base64
    std::uint64_t scannedBytes = 0;
    bool complete = false;
};

constexpr auto members(Record<StoredSearch>)
{
    return record(required("snapshot", &StoredSearch::snapshot), required("query", &StoredSearch::query),
                  required("caseInsensitive", &StoredSearch::caseInsensitive), optional("before", &StoredSearch::before),
                  optional("item", &StoredSearch::item), required("field", &StoredSearch::field),
                  required("offset", &StoredSearch::offset), required("tail", &StoredSearch::tail),
                  required("scannedBytes", &StoredSearch::scannedBytes), required("complete", &StoredSearch::complete));
}

struct Found {
    std::uint64_t offset;
    std::string context;
};

// Nothing is found across a place where text is missing.
std::optional<Found> findIn(const HistoryText& window, std::uint64_t offset, const TextQuery& query)
{
    const std::string_view text = window.text;
    std::size_t begin = 0;
    const auto findBefore = [&](std::size_t end) -> std::optional<Found> {
        const std::string_view part = text.substr(begin, end - begin);
        const auto match = query.find(part);
        if (!match) {
            begin = end;
            return std::nullopt;
        }
        // Goes back up to contextSize bytes, but not past the start of the part: a match at 200
        // gives 72, one at 40 gives 0.
        const std::size_t from = match->begin - std::min(match->begin, contextSize);
        const std::string_view around = part.substr(from, match->end + contextSize - from);
        return Found{offset + begin + match->begin, std::string(history::wholeCharacters(around).value_or(""))};
    };
    // Gaps come in ascending order as offsets in the field, so gap - offset is a place in the
    // window. With offset 100 and a gap at 130, the parts begin at 0 and 30, and a match 5 bytes
    // into the second is reported at 100 + 30 + 5 = 135.
    for (const std::uint64_t gap : window.gaps) {
        if (auto found = findBefore(static_cast<std::size_t>(gap - offset)))
            return found;
    }
    return findBefore(text.size());
}

// One step over the connection.
class Step {
public:
    // query_ is declared before page_ and so is built first, while search still holds its query;
    // the move into page_ comes after.
    Step(Store& store, HistorySearch search)
        : store_(store), query_(search.query, search.ignoresCase), page_{{}, std::move(search)}
    {
    }

    Result<HistoryHits> run()
    {
        const std::uint64_t begun = search().scannedBytes;
        for (std::size_t done = 0; done < mostItems && search().scannedBytes - begun < mostBytes;) {
            // An item left unfinished is looked up again by its id; otherwise the next one older
            // than `before` is taken.
            const auto entry = TRY(search().item ? history::entry(store_, search().snapshot, *search().item)
                                                 : history::next(store_, search().snapshot, search().before));
            // A named item must exist in the snapshot, whereas finding no older one just means
            // that the search has reached the end.
            if (!entry && search().item)
                return Error::InvalidStoredItem;
            if (!entry) {
                search().complete = true;
                break;
            }
            search().item = entry->id;
            // The loop condition keeps the bytes read so far below mostBytes, so the budget is at
            // least 1. The bool adds one to the count when the item is done.
            done += TRY(readOn(*entry, mostBytes - (search().scannedBytes - begun)));
        }
        return std::move(page_);
    }

private:
    HistorySearch& search() { return page_.search; }

    // True when the item is done.
    Result<bool> readOn(const core::HistoryEntry& entry, std::size_t budget)
    {
        const std::uint64_t offset = search().offset;
        // Even with little budget left the window spans four overlaps, mostText permitting, so
        // that going back by one overlap still leaves real progress.
        const HistoryText window = TRY(history::text(store_, search().snapshot, entry, search().field, offset,
                                                     std::min(std::max(budget, 4 * overlap()), SavedHistory::mostText)));
        search().scannedBytes += window.text.size();
        if (auto found = findIn(window, offset, query_)) {
            page_.hits.push_back({entry, search().field, found->offset, std::move(found->context)});
            return finish(entry);
        }
        if (window.next) { // from a little further back, as a match may lie across
            // The -1 keeps the new offset at least one byte past the old one. With offset 0, next
            // 1000 and an overlap of 100, reading goes on at 900.
            search().offset = *window.next - std::min<std::uint64_t>(overlap(), *window.next - offset - 1);
            return false;
        }
        search().offset = 0;
        if (search().field == HistoryField::detail)
            return finish(entry);
        search().field = search().field == HistoryField::text ? HistoryField::name : HistoryField::detail;
        return false;
    }

    bool finish(const core::HistoryEntry& entry)
    {
        // The next lookup takes items strictly before this position, so the finished one does not
        // come up again.
        search().before = entry.first;
        search().item.reset();
        search().field = HistoryField::text;
        search().offset = 0;
        return true;
    }

    std::size_t overlap() const { return query_.longestMatch(); }

    Store& store_;
    const TextQuery query_;
    HistoryHits page_;
};

// Offsets have to fit a signed SQL integer, and scannedBytes needs room to grow by a step without
// wrapping around.
bool isSound(const HistorySearch& search)
{
    return !search.query.empty() && search.query.size() <= longestQuery && !search.query.contains('\0') &&
        search.offset <= INT64_MAX && search.scannedBytes < UINT64_MAX - mostBytes * 2;
}

} // namespace

std::string HistorySearch::text() const
{
    const StoredSearch form{
        .snapshot = {.target = StoredTarget::from(snapshot.target),
                     .generation = snapshot.generation.upperText(),
                     .upperCursor = snapshot.upperCursor,
                     .hasPartialRecord = snapshot.hasPartialRecord},
        .query = query,
        .caseInsensitive = ignoresCase,
        .before = before ? std::optional(StoredPosition::from(*before)) : std::nullopt,
        .item = item ? std::optional(Base64<core::ItemId>{*item}) : std::nullopt,
        .field = field,
        .offset = offset,
        .tail = {},
        .scannedBytes = scannedBytes,
        .complete = complete,
    };
    return json::toText(form).value();
}

Result<HistorySearch> HistorySearch::read(std::string_view text)
{
    Arena arena;
    const StoredSearch form = TRY(json::read<StoredSearch>(text, arena, {.accept = Accept::UnknownMembers}));
    const std::size_t tail = TRY(readBase64(form.tail)).size();
    // A form may count bytes in its offset that are to be looked at again, and these are taken
    // back off: offset 1000 with a 100-byte tail goes on at 900. A tail longer than the offset
    // would wrap that subtraction.
    if (tail > form.offset)
        return Error::InvalidArgument;
    HistorySearch search{
        .snapshot = {.target = form.snapshot.target.target(),
                     .generation = TRY(Uuid::read(form.snapshot.generation)),
                     .upperCursor = form.snapshot.upperCursor,
                     .hasPartialRecord = form.snapshot.hasPartialRecord},
        .query = form.query,
        .ignoresCase = form.caseInsensitive,
        .before = form.before ? std::optional(form.before->position()) : std::nullopt,
        .item = form.item ? std::optional(form.item->id) : std::nullopt,
        .field = form.field,
        .offset = form.offset - tail,
        .scannedBytes = form.scannedBytes,
        .complete = form.complete,
    };
    return isSound(search) ? Result<HistorySearch>(std::move(search)) : Error::InvalidArgument;
}

Task<HistoryHits> searchHistory(AppDatabase& database, HistorySearch search)
{
    if (!isSound(search))
        co_await Result<void>(Error::InvalidArgument);
    co_return co_await database.read([search = std::move(search)](Store& store) -> Result<HistoryHits> {
        // Comes before the test for a finished search, so one whose snapshot is gone reports the
        // error and not an empty page.
        TRY(history::check(store, search.snapshot));
        if (search.complete)
            return HistoryHits{{}, search};
        return Step(store, search).run();
    });
}

} // namespace korvo
