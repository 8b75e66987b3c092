/*
 * Keeps the lists of sessions and attention that each host sends, so that they can be shown before
 * it answers. `save` checks a page, and `admit` decides whether it begins, continues or repeats a
 * list, writing its entries under the id of the scan. Rows of the older list stay active until the
 * last page, when `endScan` hides those that the new list didn't name. Hints from `saveHints` go
 * into the same rows without touching the scan. `entries` and `snapshot` read active rows only.
 */
#include "client/store/SavedOverview.h"

#include "base/JsonRecord.h"
#include "base/Uuid.h"
#include "core/decisions/OverviewPages.h"

#include <set>

namespace korvo {

// The names under which a scan is stored as JSON. `nextAfter` is optional, and a scan without it
// is whole.
constexpr auto members(Record<OverviewScan>)
{
    return record(required("id", &OverviewScan::id), required("revision", &OverviewScan::revision),
                  optional("nextAfter", &OverviewScan::next), required("updatedAt", &OverviewScan::updatedAt));
}

namespace {

// `mostEntries` holds for a page and `mostHints` for each kind in one call. `snapshotEntries` is
// also the most that a single read may ask for, and `countAll` relies on it.
constexpr std::size_t mostEntries = 128;
constexpr std::size_t mostHints = 256;
constexpr std::size_t snapshotEntries = 256;
constexpr std::size_t longestKey = 64;
constexpr std::size_t largestRecord = 64 * 1024;

constexpr Sql selectScan = "SELECT record FROM overview_scans WHERE host=? AND kind=?";
constexpr Sql writeScan = "INSERT INTO overview_scans(host,kind,record) VALUES(?,?,?) "
                          "ON CONFLICT(host,kind) DO UPDATE SET record=excluded.record";

// The condition at the end leaves a row alone when record and scan are the same and it is active,
// so that `admit` can count real changes. An update keeps the rowid, and with it the place among
// the attention entries.
constexpr Sql writeEntry = "INSERT INTO overview_rows(host,kind,item,record,scan,active) VALUES(?,?,?,?,?,1) "
                           "ON CONFLICT(host,kind,item) DO UPDATE SET record=excluded.record,scan=excluded.scan,"
                           "active=1 WHERE record<>excluded.record OR scan<>excluded.scan OR active=0";
// A new row gets an empty scan, the mark of an entry that no list has named yet. A known row keeps
// the scan it has, so a hint doesn't save it from being hidden when a newer list ends without it.
constexpr Sql writeHint = "INSERT INTO overview_rows(host,kind,item,record,scan,active) VALUES(?,?,?,?,X'',1) "
                          "ON CONFLICT(host,kind,item) DO UPDATE SET record=excluded.record,active=1 "
                          "WHERE record<>excluded.record OR active=0";

// A session that was started while the list was on its way stays: the next list has it, or it is gone.
constexpr Sql hideOldSessions = "UPDATE overview_rows SET active=0 "
                                "WHERE host=? AND kind=0 AND active=1 AND scan<>? AND length(scan)>0";
// From here on these sessions count as part of the finished list, so the next one hides them
// unless it names them.
constexpr Sql adoptHintedSessions = "UPDATE overview_rows SET scan=? WHERE host=? AND kind=0 AND length(scan)=0";
// Unlike sessions, hinted attention with an empty scan is hidden too when the list didn't name it.
constexpr Sql hideOldAttention = "UPDATE overview_rows SET active=0 WHERE host=? AND kind=1 AND active=1 AND scan<>?";

constexpr Sql countEntries = "SELECT COUNT(*) FROM overview_rows WHERE host=? AND kind=? AND active=1";
// The records are large, so they are sorted by their places alone.
constexpr Sql selectSessions =
    "WITH shown AS (SELECT rowid AS place,CASE WHEN json_valid(CAST(record AS TEXT)) "
    "THEN json_extract(CAST(record AS TEXT),'$.order') END AS position FROM overview_rows "
    "WHERE host=? AND kind=0 AND active=1 ORDER BY position DESC,place DESC LIMIT ? OFFSET ?) "
    "SELECT item,record FROM shown JOIN overview_rows ON overview_rows.rowid=place ORDER BY position DESC,place DESC";
// A row that was hidden and comes back has its old rowid, so it returns to its old place.
constexpr Sql selectAttention = "SELECT item,record FROM overview_rows WHERE host=? AND kind=1 AND active=1 "
                                "ORDER BY rowid LIMIT ? OFFSET ?";

bool isSound(const std::vector<OverviewEntry>& entries, std::size_t most)
{
    return entries.size() <= most && std::ranges::all_of(entries, [](const OverviewEntry& entry) {
        return !entry.key.empty() && entry.key.size() <= longestKey && entry.record.size() <= largestRecord;
    });
}

// The set holds views into `page.entries`, and its own comparison because spans have none. Fewer
// keys than entries means that a key came twice. An empty page is fine only as the last one: with
// `next` at 40 and no entries it is refused.
bool isSound(const OverviewPage& page)
{
    std::set<Bytes, decltype([](Bytes a, Bytes b) { return std::ranges::lexicographical_compare(a, b); })> keys;
    for (const OverviewEntry& entry : page.entries)
        keys.insert(entry.key);
    return isSound(page.entries, mostEntries) && keys.size() == page.entries.size() &&
        (page.next == 0 || !page.entries.empty());
}

// Subtracts the seconds from 1970 to 2001. Dividing as a double keeps the milliseconds:
// 978307201500 becomes 1.5.
double secondsSince2001(std::int64_t unixMilliseconds)
{
    return static_cast<double>(unixMilliseconds) / 1000 - 978'307'200;
}

Result<std::optional<OverviewScan>> readScan(Store& store, const HostId& host, OverviewKind kind)
{
    auto row = TRY(store.prepare(selectScan, host.bytes(), static_cast<int>(kind)));
    // No row means that no page of this kind was ever admitted for the host.
    if (!TRY(row.step()))
        return std::nullopt;
    Arena arena;
    // The scan owns its `id` as a string, so it may outlive the arena.
    return TRY(json::read<OverviewScan>(asText(row.columnBlob(0)), arena, {.accept = Accept::UnknownMembers}));
}

Outcome storeScan(Store& store, const HostId& host, OverviewKind kind, const OverviewScan& scan)
{
    const std::string record = TRY(json::toText(scan));
    TRY(store.execute(writeScan, host.bytes(), static_cast<int>(kind), asBytes(record)));
    return {};
}

// Called once the last page is written. If the old list had A, B and C and the new one named A and
// C, only B still has the old scan and is hidden. Rows are hidden, not deleted, and a later page
// or hint makes them active again.
Outcome endScan(Store& store, const HostId& host, OverviewKind kind, Bytes scan)
{
    if (kind == OverviewKind::attention) {
        TRY(store.execute(hideOldAttention, host.bytes(), scan));
        return {};
    }
    TRY(store.execute(hideOldSessions, host.bytes(), scan));
    TRY(store.execute(adoptHintedSessions, scan, host.bytes()));
    return {};
}

// `found` is what the scan becomes if the page is the first of a new list.
Result<bool> admit(Store& store, const HostId& host, OverviewKind kind, const OverviewPage& page, OverviewScan found)
{
    using enum core::PageAdmission;
    // Without a scan, revision and `next` are given as 0, which no real list has as its revision.
    const std::optional<OverviewScan> known = TRY(readScan(store, host, kind));
    const core::PageAdmission admission =
        core::admitOverviewPage(known ? known->revision : 0, known ? known->next.value_or(0) : 0, page.revision,
                                page.after, page.next);
    if (admission == Reject)
        return Error::InvalidArgument;
    // A page that goes on with a list takes over its id, so that all pages of it share one and
    // `endScan` can tell them from older rows. Only `Begin` may come without a known scan, as
    // `known` is read here unchecked.
    if (admission != Begin)
        found.id = known->id;

    std::int64_t changed = 0;
    for (const OverviewEntry& entry : page.entries)
        changed += TRY(store.execute(writeEntry, host.bytes(), static_cast<int>(kind), entry.key, entry.record,
                                     asBytes(found.id)));
    // A repeated page doesn't move the scan: `next` stays where it was, even if the page names an
    // earlier one. Revision and time are written only if some row changed, for instance because a
    // hint had replaced its record. The answer is false in both cases.
    if (admission == Revalidate) {
        found.next = known->next;
        if (changed != 0)
            TRY(storeScan(store, host, kind, found));
        return false;
    }
    // No `next` means that the list is whole, so what it left out can go.
    if (!found.next)
        TRY(endScan(store, host, kind, asBytes(found.id)));
    TRY(storeScan(store, host, kind, found));
    return true;
}

Result<std::vector<OverviewEntry>> readEntries(Store& store, const HostId& host, OverviewKind kind, std::size_t limit,
                                               std::uint64_t offset)
{
    // The offset is bound as a signed number, and a larger one would turn negative.
    if (limit < 1 || limit > snapshotEntries || offset > INT64_MAX)
        return Error::InvalidArgument;
    const auto copy = [](Bytes bytes) { return ByteVector(bytes.begin(), bytes.end()); };
    std::vector<OverviewEntry> entries;
    auto rows = TRY(store.prepare(kind == OverviewKind::sessions ? selectSessions : selectAttention, host.bytes(),
                                  static_cast<std::int64_t>(limit), static_cast<std::int64_t>(offset)));
    // Both columns are copied, since their bytes last only until the next step.
    while (TRY(rows.step()))
        entries.push_back({.key = copy(rows.columnBlob(0)), .record = copy(rows.columnBlob(1))});
    return entries;
}

// `shown` must come from a read with `snapshotEntries` as its limit. 40 entries from offset 0 are
// then all there are, and no query is needed. With 256 more may follow, and behind another offset
// the entries before it are missing from `shown`, so both are counted.
Result<std::uint64_t> countAll(Store& store, const HostId& host, OverviewKind kind, std::uint64_t offset,
                               std::size_t shown)
{
    if (offset == 0 && shown < snapshotEntries)
        return shown;
    return static_cast<std::uint64_t>(TRY(store.queryInteger(countEntries, host.bytes(), static_cast<int>(kind))));
}

// Written in order, so of two hints with the same key the later one stays.
Outcome storeHints(Store& store, const HostId& host, OverviewKind kind, const std::vector<OverviewEntry>& hints)
{
    for (const OverviewEntry& hint : hints)
        TRY(store.execute(writeHint, host.bytes(), static_cast<int>(kind), hint.key, hint.record));
    return {};
}

} // namespace

// Computers tell all of this again, so nobody waits for the disk.
Task<bool> SavedOverview::save(HostId host, OverviewKind kind, OverviewPage page)
{
    // Awaiting a failed result ends the task here, before anything is drawn or written.
    if (!isSound(page))
        co_await Result<void>(Error::InvalidArgument);
    // Id and time are fetched here because the callback below can't await. The id is drawn for
    // every page, though `admit` uses it only for one that begins a list. This also has to come
    // before `page` is moved away.
    const OverviewScan found{.id = (co_await Uuid::draw(random_)).upperText(),
                             .revision = page.revision,
                             .next = page.next == 0 ? std::nullopt : std::optional(page.next),
                             .updatedAt = secondsSince2001(co_await clock_.unixMilliseconds())};
    co_return co_await database_.note(
        [=, page = std::move(page)](Store& store) { return admit(store, host, kind, page, found); });
}

Task<> SavedOverview::saveHints(HostId host, std::vector<OverviewEntry> sessions, std::vector<OverviewEntry> attention)
{
    if (!isSound(sessions, mostHints) || !isSound(attention, mostHints))
        co_await Result<void>(Error::InvalidArgument);
    // Both kinds go in one callback, and attention isn't tried if the sessions fail.
    co_await database_.note(
        [host, sessions = std::move(sessions), attention = std::move(attention)](Store& store) -> Outcome {
            TRY(storeHints(store, host, OverviewKind::sessions, sessions));
            return storeHints(store, host, OverviewKind::attention, attention);
        });
}

Task<std::vector<OverviewEntry>> SavedOverview::entries(HostId host, OverviewKind kind, std::size_t limit,
                                                        std::uint64_t offset)
{
    // The arguments are captured by value, since the callback may run after this function has
    // returned. The limit is checked only inside it, so a bad one comes back as an error of the
    // task.
    return database_.read([=](Store& store) { return readEntries(store, host, kind, limit, offset); });
}

Task<OverviewSnapshot> SavedOverview::snapshot(HostId host, std::uint64_t sessionOffset, std::uint64_t attentionOffset)
{
    // Everything is gathered in a single read. The counts come after the lists because they use
    // their sizes, and each kind has its own offset, so one can be paged on while the other stays.
    return database_.read([=](Store& store) -> Result<OverviewSnapshot> {
        using enum OverviewKind;
        OverviewSnapshot all;
        all.sessions = TRY(readEntries(store, host, sessions, snapshotEntries, sessionOffset));
        all.attention = TRY(readEntries(store, host, attention, snapshotEntries, attentionOffset));
        all.sessionCount = TRY(countAll(store, host, sessions, sessionOffset, all.sessions.size()));
        all.attentionCount = TRY(countAll(store, host, attention, attentionOffset, all.attention.size()));
        all.sessionScan = TRY(readScan(store, host, sessions));
        all.attentionScan = TRY(readScan(store, host, attention));
        return all;
    });
}

} // namespace korvo
