#include "host/ingest/Retention.h"

#include "database/Store.h"
#include "host/store/Meta.h"

#include <vector>

namespace korvo::host {
namespace {

constexpr Sql deleteOldBatches =
    "DELETE FROM provider_records WHERE session=? AND incarnation=? AND last_sequence<=?";
constexpr Sql deleteEvents =
    "DELETE FROM events WHERE session=?1 AND incarnation=?2 AND kind='structured' AND sequence<COALESCE((SELECT "
    "MIN(first_sequence) FROM provider_records WHERE session=?1 AND incarnation=?2),9223372036854775807)";
// What a terminal shows is kept elsewhere; only its notices have events that must be covered.
constexpr Sql moveTerminalStart =
    "UPDATE sessions AS s SET retained_from=MAX(retained_from,COALESCE((SELECT MAX(a.sequence)+1 FROM attention a "
    "WHERE a.session=s.id AND a.incarnation=s.incarnation AND a.kind='notify' AND a.sequence<COALESCE((SELECT "
    "MIN(r.first_sequence) FROM provider_records r WHERE r.session=s.id AND r.incarnation=s.incarnation),"
    "9223372036854775807)),1)) WHERE s.provider='terminal' AND s.id=?1";
constexpr Sql moveStart =
    "UPDATE sessions SET retained_from=MAX(retained_from,COALESCE((SELECT MIN(sequence) FROM events WHERE "
    "session=sessions.id AND incarnation=sessions.incarnation),cursor+1)) WHERE id=?1";

constexpr Sql selectTotal =
    "SELECT bytes,EXISTS(SELECT 1 FROM meta WHERE key='provider-trim/v1') FROM provider_retention WHERE id=1";
constexpr Sql selectOldest =
    "SELECT r.rowid,r.session,r.incarnation,octet_length(r.data),COALESCE(s.state IN ('starting','running') AND "
    "r.last_sequence=(SELECT MAX(n.last_sequence) FROM provider_records n WHERE n.session=r.session AND "
    "n.incarnation=r.incarnation),0) FROM provider_records r LEFT JOIN sessions s ON s.id=r.session AND "
    "s.incarnation=r.incarnation ORDER BY r.rowid";
constexpr Sql deleteBatch = "DELETE FROM provider_records WHERE rowid=?";

// Under this key a trim is noted that isn't finished: it goes on below the limit that began it.
constexpr std::string_view trimKey = "provider-trim/v1";
constexpr Sql deleteTrim = "DELETE FROM meta WHERE key='provider-trim/v1'";

struct Run {
    std::string session;
    std::string incarnation;
    friend bool operator==(const Run&, const Run&) = default;
};

Outcome dropUncoveredEvents(Store& store, const Run& run)
{
    TRY(store.execute(moveTerminalStart, run.session));
    TRY(store.execute(deleteEvents, run.session, run.incarnation));
    TRY(store.execute(moveStart, run.session));
    return {};
}

struct Portion {
    std::vector<std::int64_t> batches;
    std::vector<Run> runs;
    bool isLast = true;
};

// The oldest batches, as long as more than enough is kept behind them.
Result<Portion> findPortion(Store& store, std::int64_t total, const RetentionLimits& limits)
{
    Portion found;
    std::int64_t taken = 0;
    auto rows = TRY(store.prepare(selectOldest));
    while (total > limits.keptBytes && TRY(rows.step())) {
        const std::int64_t size = rows.columnInteger(3);
        total -= size;
        if (rows.columnInteger(4) != 0)
            continue;
        found.batches.push_back(rows.columnInteger(0));
        const Run run{std::string(rows.columnText(1)), std::string(rows.columnText(2))};
        if (std::ranges::find(found.runs, run) == found.runs.end())
            found.runs.push_back(run);
        taken += size;
        if (taken >= limits.portion) {
            found.isLast = total <= limits.keptBytes;
            break;
        }
    }
    return found;
}

Outcome trimStore(Store& store, const RetentionLimits& limits)
{
    auto row = TRY(store.prepare(selectTotal));
    if (!TRY(row.step()))
        return Error::CorruptStorage;
    const std::int64_t total = row.columnInteger(0);
    const bool underWay = row.columnInteger(1) != 0;
    row.release();
    if (total <= limits.mostBytes && !underWay)
        return {};

    const Portion oldest = TRY(findPortion(store, total, limits));
    for (const std::int64_t batch : oldest.batches)
        TRY(store.execute(deleteBatch, batch));
    for (const Run& run : oldest.runs)
        TRY(dropUncoveredEvents(store, run));
    if (oldest.isLast)
        TRY(store.execute(deleteTrim));
    else if (!underWay)
        TRY(writeMetaText(store, trimKey, "1"));
    return {};
}

} // namespace

Outcome retainProviderRecords(Store& store, const core::SessionTarget& session, std::int64_t cursor,
                              const RetentionLimits& limits)
{
    if (cursor > limits.events) {
        const Run run{session.session.text(), session.incarnation.text()};
        if (TRY(store.execute(deleteOldBatches, run.session, run.incarnation, cursor - limits.events)) != 0)
            TRY(dropUncoveredEvents(store, run));
    }
    return trimStore(store, limits);
}

} // namespace korvo::host
