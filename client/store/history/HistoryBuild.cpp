/*
 * Reduces the saved events of a session to history items, step by step, in generations whose
 * checkpoint, cursor and goal are kept in the database. HistoryBuild::begin() finds or creates a
 * generation, and each step() restores its checkpoint, takes batches of events, then writes the
 * items and the new checkpoint. A generation is published when it first reaches its goal; later
 * events extend it in place, while a rebuild makes another that replaces it. No builder state is
 * kept in memory between steps, so a build goes on after a restart.
 */
#include "client/store/history/HistoryBuild.h"

#include "client/store/SavedEvents.h"
#include "client/store/history/HistoryMemory.h"
#include "client/store/history/HistorySnapshot.h"
#include "client/store/history/StoredItems.h"
#include "core/records/history/History.h"
#include "core/records/history/RetentionCoverage.h"

namespace korvo {
namespace {

using core::SessionTarget;

// These numbers are stored, and the SQL below has them as literals, so they can't be changed
// alone.
enum State { building = 0, current = 1, retired = 2 };

constexpr std::size_t mostBatches = 32;
// Counts the data of events and is checked before a batch, so the last batch may go beyond it.
constexpr std::size_t mostBytes = 8 * 1024 * 1024;
constexpr std::int64_t longestStep = 10'000'000; // nanoseconds
constexpr std::size_t mostItems = 100;           // as long as that takes to write

constexpr Sql selectGeneration = "SELECT target,cursor,goal,state FROM history_generations WHERE id=?";
constexpr Sql selectCheckpoint = "SELECT checkpoint FROM history_generations WHERE id=?";
constexpr Sql selectUnfinished = "SELECT id FROM history_generations WHERE target=? AND state=0 "
                                 "ORDER BY rowid DESC LIMIT 1";
constexpr Sql selectHead = "SELECT generation FROM history_heads WHERE target=?";
constexpr Sql insertGeneration = "INSERT INTO history_generations(id,target,checkpoint,cursor,goal,state,plan) "
                                 "VALUES(?,?,?,0,?,0,X'')";
// The goal can't fall behind the cursor: with cursor 40 and a saved cursor of 3 it becomes 40, and
// the generation counts as complete. The last condition leaves the row alone if the goal is the
// same already.
constexpr Sql extendGeneration = "UPDATE history_generations SET goal=MAX(?1,cursor) "
                                 "WHERE id=?2 AND state=1 AND goal<>MAX(?1,cursor)";
constexpr Sql saveGeneration = "UPDATE history_generations SET checkpoint=?,cursor=?,plan=? WHERE id=?";
// Touches unfinished generations only; the current one stays readable while its successor is
// built.
constexpr Sql retireUnfinished = "UPDATE history_generations SET state=2 WHERE target=? AND state=0";

constexpr Sql retireOthers = "UPDATE history_generations SET state=2 WHERE target=? AND state=1 AND id<>?";
constexpr Sql makeCurrent = "UPDATE history_generations SET state=1 WHERE id=?";
constexpr Sql writeHead = "INSERT INTO history_heads(target,generation) VALUES(?,?) "
                          "ON CONFLICT(target) DO UPDATE SET generation=excluded.generation";

constexpr Sql selectRetention = "SELECT after_cursor,through_cursor FROM replica_retention_gaps WHERE target=? "
                                "ORDER BY after_cursor,through_cursor";
// A gap that starts at the same place grows but doesn't shrink: after 3 through 5, then through 9,
// is kept as 3 to 9, and a later 4 changes nothing. The first reason stands.
constexpr Sql insertGap = "INSERT INTO history_gaps(generation,after_cursor,through_cursor,reason) VALUES(?,?,?,?) "
                          "ON CONFLICT(generation,after_cursor) DO UPDATE SET through_cursor=excluded.through_cursor "
                          "WHERE through_cursor<excluded.through_cursor";

// Nobody reads a generation that ends before their snapshot, so nobody sees half of one.
constexpr Sql closeRetired = "UPDATE history_generations SET cursor=0 WHERE state=2";
constexpr Sql selectRetired = "SELECT id FROM history_generations WHERE state=2";
// The row of the generation goes last, so that a removal that was cut short finds its id again on
// the next run. The limits keep each single deletion small.
constexpr auto removeRows = std::to_array<Sql>({
    "DELETE FROM history_text WHERE rowid IN(SELECT rowid FROM history_text WHERE generation=? LIMIT 50)",
    "DELETE FROM history_text_gaps WHERE rowid IN(SELECT rowid FROM history_text_gaps WHERE generation=? LIMIT 500)",
    "DELETE FROM history_revisions WHERE rowid IN(SELECT rowid FROM history_revisions WHERE generation=? LIMIT 500)",
    "DELETE FROM history_items WHERE rowid IN(SELECT rowid FROM history_items WHERE generation=? LIMIT 500)",
    "DELETE FROM history_gaps WHERE rowid IN(SELECT rowid FROM history_gaps WHERE generation=? LIMIT 500)",
    "DELETE FROM history_generations WHERE id=?",
});

// Columns hold signed 64-bit integers. Casting back gives the same value, but SQL compares rightly
// only up to 2^63-1.
std::int64_t number(std::uint64_t value)
{
    return static_cast<std::int64_t>(value);
}

Result<Uuid> readKey(Bytes key)
{
    const auto id = Uuid::read(asText(key));
    return id ? id : Error::InvalidStoredItem;
}

// Afterwards the target has one generation in state 1, and its head names that one. The generation
// that was replaced keeps its rows until removeRetired().
Outcome publish(Store& store, const SessionTarget& target, Bytes key)
{
    TRY(store.execute(retireOthers, target.bytes(), key));
    TRY(store.execute(makeCurrent, key));
    TRY(store.execute(writeHead, target.bytes(), key));
    return {};
}

Result<ByteVector> checkpointOf(const core::History& history, const core::HistoryCursor& cursor)
{
    ByteVector checkpoint(core::checkpointSize(cursor));
    TRY(core::writeCheckpoint(history.target(), cursor, checkpoint));
    return checkpoint;
}

// `sql` takes the target as its only parameter and gives an id in its first column. No row is an
// ordinary answer; an id that can't be read is an error.
Result<std::optional<Uuid>> findKey(Store& store, Sql sql, const SessionTarget& target)
{
    auto row = TRY(store.prepare(sql, target.bytes()));
    if (!TRY(row.step()))
        return std::nullopt;
    return TRY(readKey(row.columnBlob(0)));
}

// The generation to go on with; `fresh` if it has to be a new one.
Result<Uuid> chooseGeneration(Store& store, const SessionTarget& target, HistoryStart start, const Uuid& fresh)
{
    // With the unfinished ones retired, the lookup below finds none, and a new generation is made.
    if (start == HistoryStart::startOver)
        TRY(store.execute(retireUnfinished, target.bytes()));
    // Found for goOn and rebuild alike, and returned with the goal it had.
    if (const auto unfinished = TRY(findKey(store, selectUnfinished, target)))
        return *unfinished;
    const std::uint64_t goal = TRY(savedCursor(store, target));
    if (start == HistoryStart::goOn) {
        if (const auto head = TRY(findKey(store, selectHead, target))) {
            TRY(store.execute(extendGeneration, number(goal), asBytes(head->lowerText())));
            return *head;
        }
    }
    // A new generation starts with the checkpoint of an empty history, so restore() needs no
    // special case for the first step.
    HistoryMemory memory;
    core::History empty(target, memory);
    const std::string key = fresh.lowerText();
    TRY(store.execute(insertGeneration, asBytes(key), target.bytes(), TRY(checkpointOf(empty, empty.committed())),
                      number(goal)));
    // With no events the generation is complete from the start. takeStep() returns early for those
    // and never gets to save(), so it has to be published here.
    if (goal == 0)
        TRY(publish(store, target, asBytes(key)));
    return fresh;
}

// One step of one generation: batch by batch, until time, size or the goal ends it.
class Step {
public:
    Step(Store& store, const HistoryProgress& progress)
        : store_(store), progress_(progress), key_(progress.generation.lowerText()),
          history_(progress_.target, memory_), items_(store, progress.generation, progress_.target, memory_)
    {
    }

    Result<HistoryProgress> run(Clock& clock)
    {
        const std::int64_t end = clock.monotonicNanoseconds() + longestStep;
        TRY(restore());
        for (std::size_t batch = 0; batch < mostBatches && !progress_.isComplete() && bytes_ < mostBytes; ++batch) {
            // The first batch is taken whatever the clock says, so a step gets ahead even if
            // restoring used up the time.
            if (batch != 0 && (clock.monotonicNanoseconds() >= end || items_.changed() >= mostItems))
                break;
            // What the next step finds first is refused there.
            if (const Outcome taken = takeBatch(); !taken) {
                // An error in a later batch is held back so that the good batches before it are
                // saved. The next step then meets the same batch first and reports it.
                if (batch == 0)
                    return taken.error();
                break;
            }
        }
        // Items and checkpoint have to move together: if the checkpoint were ahead, the next step
        // would pass over events whose items were never written.
        TRY(items_.write());
        TRY(save());
        progress_.memoryPeak = memory_.peak();
        return progress_;
    }

private:
    core::HistoryCursor& reached() { return history_.committed(); }

    Outcome restore()
    {
        auto row = TRY(store_.prepare(selectCheckpoint, asBytes(key_)));
        if (!TRY(row.step()))
            return Error::HistoryPruned;
        return guarded([&] { return core::readCheckpoint(row.columnBlob(0), progress_.target, reached()); });
    }

    // Takes one run of consecutive events or one gap. With cursor 3 and events 6, 7 and 9 saved,
    // the first call takes the gap through 5, the second takes 6 and 7, the third the gap through
    // 8.
    Outcome takeBatch()
    {
        const EventPage page =
            TRY(readEvents(store_, progress_.target,
                           {.limit = core::maximumBatchEvents, .after = progress_.cursor, .through = progress_.goal}));
        const std::span<const core::SessionEvent> events = page.events();
        // With no events left, all up to the goal is a gap. The cursor is below the goal here, so
        // an empty page always leaves by takeGap() and the code below has at least one event.
        const std::uint64_t next = events.empty() ? progress_.goal + 1 : events.front().sequence;
        if (next != progress_.cursor + 1)
            return takeGap(next - 1);
        std::size_t whole = 1;
        while (whole < events.size() && events[whole].sequence == next + whole)
            ++whole;
        return takeEvents(events.first(whole));
    }

    Outcome takeEvents(std::span<const core::SessionEvent> events)
    {
        core::History::Stop stop;
        const Outcome prepared = guarded([&] { return history_.prepare(events, items_, stop); });
        if (!prepared) {
            // run() may still write the batches before this one, so what this batch did to the
            // items has to go first.
            items_.undo();
            return prepared;
        }
        items_.keep();
        for (const core::SessionEvent& event : events)
            bytes_ += event.data.size();
        return settle();
    }

    Outcome takeGap(std::uint64_t through)
    {
        const std::uint64_t after = progress_.cursor;
        TRY(history_.prepareGap(through));
        // Said to be gone from the host only if the retention ranges cover the whole gap;
        // otherwise the events are missing here.
        const bool isGone = TRY(hostHasDropped(after, through));
        TRY(noteGap(after, through, isGone ? HistoryGapReason::goneFromHost : HistoryGapReason::missingHere));
        return settle();
    }

    // Commits what was prepared, be it events or a gap, and only then moves the cursor. The digest
    // is taken while the plan still stands.
    Outcome settle()
    {
        plan_ = history_.planDigest();
        TRY(history_.resolve(true));
        const core::RecordStream& stream = reached().stream;
        progress_.cursor = stream.cursor;
        // 0 means that nothing was left out. A gap is noted by the event before it, so an omission
        // from 4 through 5 is written as after 3, through 5.
        if (stream.omittedFrom != 0)
            TRY(noteGap(stream.omittedFrom - 1, stream.omittedThrough, HistoryGapReason::incompleteRecord));
        return {};
    }

    // The reason is stored as its number, so the values of HistoryGapReason belong to the stored
    // data.
    Outcome noteGap(std::uint64_t after, std::uint64_t through, HistoryGapReason reason)
    {
        TRY(store_.execute(insertGap, asBytes(key_), number(after), number(through), static_cast<int>(reason)));
        return {};
    }

    Result<bool> hostHasDropped(std::uint64_t after, std::uint64_t through)
    {
        auto ranges = TRY(store_.prepare(selectRetention, progress_.target.bytes()));
        // Pulls the ranges from the open query one at a time, in the order of their start.
        return core::coversRetention(progress_.target, after, through,
                                     [&]() -> Result<std::optional<core::RetentionRange>> {
                                         if (!TRY(ranges.step()))
                                             return std::nullopt;
                                         return core::RetentionRange{
                                             progress_.target, static_cast<std::uint64_t>(ranges.columnInteger(0)),
                                             static_cast<std::uint64_t>(ranges.columnInteger(1))};
                                     });
    }

    Outcome save()
    {
        const ByteVector checkpoint = TRY(checkpointOf(history_, reached()));
        TRY(store_.execute(saveGeneration, checkpoint, number(progress_.cursor), Bytes(plan_), asBytes(key_)));
        // Only the first completion publishes. A current generation that was extended is published
        // already and just gets its new checkpoint.
        if (progress_.isComplete() && !progress_.published) {
            TRY(publish(store_, progress_.target, asBytes(key_)));
            progress_.published = true;
        }
        return {};
    }

    // The reducer says by an exception that it has no more memory.
    template <class Function>
    static Outcome guarded(Function function)
    {
        try {
            return function();
        } catch (const std::bad_alloc&) {
            return Error::OutOfMemory;
        }
    }

    // The order of the members matters: history_ and items_ are built from progress_ and memory_,
    // so those must come before them and be destroyed after them.
    Store& store_;
    HistoryProgress progress_;
    const std::string key_;
    HistoryMemory memory_;
    core::History history_;
    StoredItems items_;
    // The digest of the last batch that was settled. It is set before save() runs, as a step
    // without a single good batch returns its error first.
    core::Digest plan_{};
    std::size_t bytes_ = 0;
};

// `known` has to match what is stored. If two callers step from the same progress, the second
// finds a moved cursor and gets StalePlan instead of taking the events twice.
Result<HistoryProgress> takeStep(Store& store, const HistoryProgress& known, Clock& clock)
{
    HistoryProgress found = TRY(readHistoryProgress(store, known.generation, known.target));
    if (found.cursor != known.cursor || found.goal != known.goal || found.retired)
        return Error::StalePlan;
    if (found.isComplete())
        return found;
    return Step(store, found).run(clock);
}

} // namespace

// A generation of another session is answered like one that doesn't exist.
Result<HistoryProgress> readHistoryProgress(Store& store, const Uuid& generation, const SessionTarget& target)
{
    const std::string key = generation.lowerText();
    auto row = TRY(store.prepare(selectGeneration, asBytes(key)));
    if (!TRY(row.step()) || !std::ranges::equal(row.columnBlob(0), target.bytes()))
        return Error::HistoryPruned;
    return HistoryProgress{.target = target,
                           .generation = generation,
                           .cursor = static_cast<std::uint64_t>(row.columnInteger(1)),
                           .goal = static_cast<std::uint64_t>(row.columnInteger(2)),
                           .published = row.columnInteger(3) != building,
                           .retired = row.columnInteger(3) == retired};
}

// A build can be done again from the events, so it never waits for the disk.
Task<HistoryProgress> HistoryBuild::begin(SessionTarget target, HistoryStart start)
{
    // Drawn before the database is entered, since drawing has to be awaited; it goes unused when
    // there is a generation to go on with.
    const Uuid fresh = co_await Uuid::draw(random_);
    co_return co_await database_.note([=](Store& store) -> Result<HistoryProgress> {
        return readHistoryProgress(store, TRY(chooseGeneration(store, target, start, fresh)), target);
    });
}

Task<HistoryProgress> HistoryBuild::step(HistoryProgress known)
{
    const HistoryProgress reached =
        co_await database_.note([known, &clock = clock_](Store& store) { return takeStep(store, known, clock); });
    // Gives others their turn at the database before the caller can ask for the next step.
    co_await database_.rest();
    co_return reached;
}

Task<HistoryProgress> HistoryBuild::run(SessionTarget target, HistoryStart start)
{
    HistoryProgress progress;
    // Say a build was left with goal 100 and 150 events are saved by now: the first round reaches
    // 100 and publishes, the second extends the goal to 150. The second is goOn even after a
    // rebuild, or all would be built twice.
    for (const HistoryStart each : {start, HistoryStart::goOn}) { // what was left unfinished keeps its old goal
        progress = co_await begin(target, each);
        while (!progress.isComplete())
            progress = co_await step(progress);
    }
    co_return progress;
}

// Closes the retired generations to readers first, then deletes their rows in many small calls
// with a rest after each.
Task<> HistoryBuild::removeRetired()
{
    const std::vector<std::string> retired =
        co_await database_.note([](Store& store) -> Result<std::vector<std::string>> {
            TRY(store.execute(closeRetired));
            std::vector<std::string> keys;
            auto rows = TRY(store.prepare(selectRetired));
            while (TRY(rows.step()))
                keys.emplace_back(asText(rows.columnBlob(0)));
            return keys;
        });
    for (const std::string& key : retired) {
        for (const Sql sql : removeRows) {
            const auto remove = [key, sql](Store& store) { return store.execute(sql, asBytes(key)); };
            // Each statement is repeated until it deletes nothing, which is how a limited one gets
            // through all its rows.
            while (co_await database_.note(remove) != 0)
                co_await database_.rest();
        }
    }
}

} // namespace korvo
