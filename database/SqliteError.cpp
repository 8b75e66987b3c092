/*
 * Sorts SQLite's result codes into the program's errors and the classes they are counted under.
 */
#include "database/SqliteError.h"

#include <cerrno>
#include <sqlite3.h>

namespace korvo {

SqliteFailure sqliteFailure(sqlite3* connection, int result)
{
    using Class = SqliteFailure::Class;
    // An extended code has its primary code in the low byte: SQLITE_IOERR_SHMSIZE is 4874, and
    // 4874 & 0xff gives 10, SQLITE_IOERR.
    switch (result & 0xff) {
    case SQLITE_BUSY:
    case SQLITE_LOCKED:
        return {Error::StorageBusy, Class::busy};
    case SQLITE_FULL:
        return {Error::StorageFull, Class::full};
    case SQLITE_CORRUPT:
    case SQLITE_NOTADB:
        return {Error::CorruptStorage, Class::corrupt};
    case SQLITE_NOMEM:
        return {Error::OutOfMemory, Class::outOfMemory};
    case SQLITE_IOERR:
        // A full disk shows here when the index of the log can't grow.
        if (connection && sqlite3_extended_errcode(connection) == SQLITE_IOERR_SHMSIZE &&
            sqlite3_system_errno(connection) == ENOSPC)
            return {Error::StorageFull, Class::full};
        // Other I/O errors are plain failures.
        [[fallthrough]];
    default:
        return {Error::StorageFailed, Class::other};
    }
}

} // namespace korvo
