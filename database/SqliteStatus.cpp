/*
 * Asks the SQLite library about its build and a connection about its page cache, and returns the
 * answers as plain records.
 */
#include "database/SqliteStatus.h"

#include <sqlite3.h>

namespace korvo {

SqliteRuntime sqliteRuntime()
{
    // `sqlite3_threadsafe` gives 0, 1 or 2 depending on the build; both 1 and 2 become true.
    return {.version = sqlite3_libversion(),
            .sourceId = sqlite3_sourceid(),
            .versionNumber = sqlite3_libversion_number(),
            .threadsafe = sqlite3_threadsafe() != 0};
}

PageCacheStatus pageCacheStatus(sqlite3* connection)
{
    const auto read = [&](int which) -> std::optional<std::uint64_t> {
        sqlite3_int64 now = 0;
        sqlite3_int64 highest = 0;
        // The last argument, 0, resets nothing, so reading doesn't disturb the counters. A refused
        // or negative value becomes nothing rather than a misleading 0.
        if (sqlite3_db_status64(connection, which, &now, &highest, 0) != SQLITE_OK || now < 0)
            return std::nullopt;
        return static_cast<std::uint64_t>(now);
    };
    return {.usedBytes = read(SQLITE_DBSTATUS_CACHE_USED),
            .statementBytes = read(SQLITE_DBSTATUS_STMT_USED),
            .hits = read(SQLITE_DBSTATUS_CACHE_HIT),
            .misses = read(SQLITE_DBSTATUS_CACHE_MISS),
            .writes = read(SQLITE_DBSTATUS_CACHE_WRITE),
            .spills = read(SQLITE_DBSTATUS_CACHE_SPILL)};
}

} // namespace korvo
