/*
 * Stores what the app keeps of conversations: events with a cursor for how far they go, one
 * checkpoint of the thread for each session, and a record for each session. The methods of the
 * class check sizes where needed and hand a function to the database, which calls the helpers
 * above them on the store's thread. Events and skips are writes, answered when they are on disk.
 * Checkpoints and records are notes, answered at once. A checkpoint may not be ahead of the saved
 * events, which ties the two together.
 */
#include "client/store/SavedConversations.h"

namespace korvo {
namespace {

using core::SessionTarget;

// 64 MiB. This limit and the next hold both when a checkpoint is saved and when it is read.
constexpr std::size_t largestProjection = 64 * 1024 * 1024;
constexpr std::size_t largestTerminal = 256 * 1024;
constexpr std::size_t largestRecord = 64 * 1024;
constexpr std::size_t mostRecords = 128;

constexpr Sql insertGap = "INSERT OR IGNORE INTO replica_retention_gaps(target,after_cursor,through_cursor) "
                          "VALUES(?,?,?)";

constexpr Sql selectThread = "SELECT cursor,checkpoint,omitted,terminal FROM projection_checkpoints WHERE target=?";
// Leaves out the checkpoint itself, which can be large, when just its position matters.
constexpr Sql selectThreadCursor = "SELECT cursor FROM projection_checkpoints WHERE target=?";
constexpr Sql writeThread = "INSERT INTO projection_checkpoints(target,cursor,checkpoint,omitted,terminal) "
                            "VALUES(?,?,?,?,?) ON CONFLICT(target) DO UPDATE SET cursor=excluded.cursor,"
                            "checkpoint=excluded.checkpoint,omitted=excluded.omitted,terminal=excluded.terminal";
constexpr Sql deleteThread = "DELETE FROM projection_checkpoints WHERE target=?";

constexpr Sql selectRecord = "SELECT record FROM saved_sessions WHERE target=?";
// Newest means first saved last: an update keeps the rowid, so a record that changes stays in its
// place.
constexpr Sql selectNewestRecords = "SELECT record FROM saved_sessions WHERE target BETWEEN ? AND ? "
                                    "ORDER BY rowid DESC LIMIT 128";
constexpr Sql selectAllRecords = "SELECT record FROM saved_sessions ORDER BY rowid";
// A record that is the same as before is not written again.
constexpr Sql writeRecord = "INSERT INTO saved_sessions(target,record) VALUES(?,?) "
                            "ON CONFLICT(target) DO UPDATE SET record=excluded.record WHERE record<>excluded.record";

// The bytes of a column are gone with the next step or the end of the statement, so they are
// copied out first.
ByteVector copy(Bytes bytes)
{
    return {bytes.begin(), bytes.end()};
}

// Moves the cursor over events that won't come and remembers the hole. From cursor 40 to floor 100
// the gap is stored as after 40, through 100. With floor 40 there is no gap to store.
Outcome skip(Store& store, const SessionTarget& target, std::uint64_t floor)
{
    const std::uint64_t cursor = TRY(savedCursor(store, target));
    // The cursor doesn't go back, and SQLite's integers are signed, so larger values don't fit.
    if (floor < cursor || floor > INT64_MAX)
        return Error::InvalidArgument;
    if (floor > cursor)
        TRY(store.execute(insertGap, target.bytes(), static_cast<std::int64_t>(cursor),
                          static_cast<std::int64_t>(floor)));
    return moveCursor(store, target, floor);
}

// An empty terminal is fine, but an empty projection or cursor 0 is no checkpoint.
bool fits(const ThreadCheckpoint& checkpoint)
{
    return checkpoint.cursor != 0 && !checkpoint.projection.empty() &&
        checkpoint.projection.size() <= largestProjection && checkpoint.terminal.size() <= largestTerminal;
}

Result<SavedThread> readThread(Store& store, const SessionTarget& target)
{
    // Set even when there is no checkpoint, so the caller learns how far the events go. Both are
    // read in one transaction and fit together.
    SavedThread thread{.checkpoint = std::nullopt, .cursor = TRY(savedCursor(store, target))};
    auto row = TRY(store.prepare(selectThread, target.bytes()));
    if (!TRY(row.step()))
        return thread;
    thread.checkpoint = ThreadCheckpoint{.cursor = static_cast<std::uint64_t>(row.columnInteger(0)),
                                         .projection = copy(row.columnBlob(1)),
                                         .omittedHistory = row.columnInteger(2) == 1,
                                         .terminal = copy(row.columnBlob(3))};
    // A stored row that breaks the limits is an error, not a missing checkpoint.
    return fits(*thread.checkpoint) ? Result<SavedThread>(std::move(thread)) : Error::InvalidCheckpoint;
}

// With events saved up to 50 and a checkpoint stored at 45, one at 60 is `CheckpointAhead`, one at
// 40 gives false and changes nothing, and one from 45 to 50 replaces it and gives true.
Result<bool> storeThread(Store& store, const SessionTarget& target, const ThreadCheckpoint& checkpoint)
{
    if (checkpoint.cursor > TRY(savedCursor(store, target)))
        return Error::CheckpointAhead;
    {
        // The block ends this statement before the same row is written.
        auto stored = TRY(store.prepare(selectThreadCursor, target.bytes()));
        if (TRY(stored.step()) && static_cast<std::uint64_t>(stored.columnInteger(0)) > checkpoint.cursor)
            return false;
    }
    TRY(store.execute(writeThread, target.bytes(), static_cast<std::int64_t>(checkpoint.cursor), checkpoint.projection,
                      checkpoint.omittedHistory, checkpoint.terminal));
    return true;
}

template <class... Values>
Result<std::vector<ByteVector>> readRecords(Store& store, Sql sql, const Values&... values)
{
    std::vector<ByteVector> records;
    auto rows = TRY(store.prepare(sql, values...));
    while (TRY(rows.step()))
        records.push_back(copy(rows.columnBlob(0)));
    return records;
}

// All targets of a host lie between these two.
std::pair<SessionTarget, SessionTarget> targetsOf(const HostId& host)
{
    // SQLite compares blobs byte by byte, so with the same host in front, zeros are the lowest
    // target and 0xff the highest. BETWEEN includes both ends.
    SessionTarget last{.host = host, .session = {}, .incarnation = {}};
    last.session.value.fill(0xff);
    last.incarnation.value.fill(0xff);
    return {{.host = host, .session = {}, .incarnation = {}}, last};
}

} // namespace

Task<std::uint64_t> SavedConversations::save(SessionTarget target, std::vector<ByteVector> pages)
{
    // The pages move into the function, as it runs later on another thread.
    return database_.write(
        [target, pages = std::move(pages)](Store& store) { return takeInPages(store, target, pages); });
}

Task<std::uint64_t> SavedConversations::cursor(SessionTarget target)
{
    return database_.read([target](Store& store) { return savedCursor(store, target); });
}

Task<EventPage> SavedConversations::events(SessionTarget target, EventRange range)
{
    return database_.read([target, range](Store& store) { return readEvents(store, target, range); });
}

Task<> SavedConversations::skipTo(SessionTarget target, std::uint64_t floor)
{
    return database_.write([target, floor](Store& store) { return skip(store, target, floor); });
}

Task<SavedThread> SavedConversations::thread(SessionTarget target)
{
    return database_.read([target](Store& store) { return readThread(store, target); });
}

// It can be made again from the events, so nobody waits for the disk. It gets there after them.
Task<bool> SavedConversations::saveThread(SessionTarget target, ThreadCheckpoint checkpoint)
{
    // Fails before anything is handed to the database, with another error than `readThread` gives
    // for a stored one.
    if (!fits(checkpoint))
        co_await Result<void>(Error::CheckpointLimit);
    co_return co_await database_.note([target, checkpoint = std::move(checkpoint)](Store& store) {
        return storeThread(store, target, checkpoint);
    });
}

// Forgetting what isn't there succeeds. As a note, it may be undone by a power failure, and the
// old checkpoint is back.
Task<> SavedConversations::forgetThread(SessionTarget target)
{
    return database_.note([target](Store& store) -> Outcome {
        TRY(store.execute(deleteThread, target.bytes()));
        return {};
    });
}

Task<> SavedConversations::saveRecords(std::vector<SessionRecord> records)
{
    // Checked as a whole before the first is written. At most 128 records of 64 KiB make 8 MiB in
    // one transaction.
    if (records.size() > mostRecords ||
        std::ranges::any_of(records, [](const SessionRecord& each) { return each.record.size() > largestRecord; }))
        co_await Result<void>(Error::InvalidArgument);
    co_await database_.note([records = std::move(records)](Store& store) -> Outcome {
        // An error undoes the records before it too. If a target comes twice, the later record
        // stays.
        for (const SessionRecord& each : records)
            TRY(store.execute(writeRecord, each.target.bytes(), each.record));
        return {};
    });
}

Task<std::optional<ByteVector>> SavedConversations::record(SessionTarget target)
{
    return database_.read([target](Store& store) -> Result<std::optional<ByteVector>> {
        auto row = TRY(store.prepare(selectRecord, target.bytes()));
        if (!TRY(row.step()))
            return std::nullopt;
        return copy(row.columnBlob(0));
    });
}

// Gives 128 at most, by the limit in the statement.
Task<std::vector<ByteVector>> SavedConversations::newestRecords(HostId host)
{
    return database_.read([host](Store& store) {
        const auto [first, last] = targetsOf(host);
        return readRecords(store, selectNewestRecords, first.bytes(), last.bytes());
    });
}

// Of all hosts and without a limit, in the order in which they were first saved.
Task<std::vector<ByteVector>> SavedConversations::allRecords()
{
    return database_.read([](Store& store) { return readRecords(store, selectAllRecords); });
}

} // namespace korvo
