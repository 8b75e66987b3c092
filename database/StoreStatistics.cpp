/*
 * Keeps the sums for one connection: `CallTimer` notes the time when it is made, and its `end`
 * files the call under success or failure, while `addWork` gathers what SQLite counted for a
 * statement.
 */
#include "database/StoreStatistics.h"

#include "base/Clock.h"
#include "database/SqliteError.h"

#include <sqlite3.h>

namespace korvo {
namespace {

void add(std::uint64_t& counter, std::uint64_t more)
{
    // The difference is the room that is left: at three below the limit, adding five adds three.
    counter += std::min(more, UINT64_MAX - counter);
}

} // namespace

void StoreStatistics::addWork(sqlite3_stmt* statement)
{
    const auto read = [&](int counter, auto use) {
        // Reading sets a counter back to zero, so that a statement that is used again doesn't add
        // the same work twice. Memory is a size and not a count: it isn't reset, and its maximum
        // is kept instead of a sum.
        const int value = sqlite3_stmt_status(statement, counter, counter != SQLITE_STMTSTATUS_MEMUSED);
        if (value < 0)
            add(work.unavailable, 1);
        else
            use(static_cast<std::uint64_t>(value));
    };
    read(SQLITE_STMTSTATUS_VM_STEP, [&](std::uint64_t steps) { add(work.vmSteps, steps); });
    read(SQLITE_STMTSTATUS_FULLSCAN_STEP, [&](std::uint64_t steps) { add(work.fullscanSteps, steps); });
    read(SQLITE_STMTSTATUS_SORT, [&](std::uint64_t sorts) { add(work.sorts, sorts); });
    read(SQLITE_STMTSTATUS_AUTOINDEX, [&](std::uint64_t rows) { add(work.automaticIndexRows, rows); });
    read(SQLITE_STMTSTATUS_REPREPARE, [&](std::uint64_t times) { add(work.reprepares, times); });
    read(SQLITE_STMTSTATUS_MEMUSED,
         [&](std::uint64_t bytes) { work.statementPeakBytes = std::max(work.statementPeakBytes, bytes); });
}

void StoreStatistics::lend()
{
    peakActiveStatements = std::max(peakActiveStatements, ++activeStatements);
}

void StoreStatistics::takeBack()
{
    --activeStatements;
}

CallTimer::CallTimer(StoreStatistics::Timed& calls) : calls_(calls), start_(systemClock().monotonicNanoseconds()) {}

int CallTimer::end(sqlite3* connection, int result)
{
    const bool succeeded = result == SQLITE_OK || result == SQLITE_ROW || result == SQLITE_DONE;
    (succeeded ? calls_.success : calls_.failed).add(start_, systemClock().monotonicNanoseconds());
    if (!succeeded)
        add(calls_.failureCounts[static_cast<std::size_t>(sqliteFailure(connection, result).countedAs)], 1);
    return result;
}

} // namespace korvo
