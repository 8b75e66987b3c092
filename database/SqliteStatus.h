/*
 * Holds two records, one for the SQLite library and one for a connection's page cache, with the
 * functions that fill them. Each record has a `members` function that pairs its fields with names,
 * and a field left out there isn't part of the record.
 */
#pragma once

#include "base/Record.h"

#include <string_view>

struct sqlite3;

// What SQLite tells of itself.
namespace korvo {

struct SqliteRuntime {
    // Both views point at strings that are built into SQLite, so they stay valid without a copy.
    std::string_view version;
    std::string_view sourceId;
    int versionNumber;
    bool threadsafe;
};

constexpr auto members(Record<SqliteRuntime>)
{
    return record(required("version", &SqliteRuntime::version), required("source_id", &SqliteRuntime::sourceId),
                  required("version_number", &SqliteRuntime::versionNumber),
                  required("threadsafe", &SqliteRuntime::threadsafe));
}

SqliteRuntime sqliteRuntime();

// The page cache of one connection. Nothing where SQLite doesn't say.
struct PageCacheStatus {
    std::optional<std::uint64_t> usedBytes;
    std::optional<std::uint64_t> statementBytes;
    // The two sizes above are as of now, while these four count up as the connection is used.
    std::optional<std::uint64_t> hits;
    std::optional<std::uint64_t> misses;
    std::optional<std::uint64_t> writes;
    std::optional<std::uint64_t> spills;
};

constexpr auto members(Record<PageCacheStatus>)
{
    return record(required("used_bytes", &PageCacheStatus::usedBytes),
                  required("statement_bytes", &PageCacheStatus::statementBytes),
                  required("hits", &PageCacheStatus::hits), required("misses", &PageCacheStatus::misses),
                  required("writes", &PageCacheStatus::writes), required("spills", &PageCacheStatus::spills));
}

// The values are read one after another, so they need not belong to one moment if another thread
// uses the connection meanwhile.
PageCacheStatus pageCacheStatus(sqlite3* connection);

} // namespace korvo
