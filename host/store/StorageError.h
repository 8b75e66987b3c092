#pragma once

#include "base/Error.h"

struct sqlite3;

namespace korvo::host {

// What a failed SQLite call is called, and the class under which the diagnostics count it.
struct StorageFailure {
    enum class Class { busy, full, corrupt, outOfMemory, other };

    Error error;
    Class countedAs;
};

// `result` is what the latest call on this connection returned.
StorageFailure storageFailure(sqlite3* connection, int result);

inline Error storageError(sqlite3* connection, int result)
{
    return storageFailure(connection, result).error;
}

} // namespace korvo::host
