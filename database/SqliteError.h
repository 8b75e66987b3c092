#pragma once

#include "base/Error.h"

struct sqlite3;

namespace korvo {

// What a failed SQLite call is called, and the class under which the diagnostics count it.
struct SqliteFailure {
    enum class Class { busy, full, corrupt, outOfMemory, other };

    Error error;
    Class countedAs;
};

// `result` is what the latest call on this connection returned.
SqliteFailure sqliteFailure(sqlite3* connection, int result);

inline Error sqliteError(sqlite3* connection, int result)
{
    return sqliteFailure(connection, result).error;
}

} // namespace korvo
