/*
 * Carries a prepared statement through one use: `bind` sets its arguments, `step` moves from row
 * to row, the column functions read the current row, and `release` hands it to the database's
 * statement cache. Bound bytes, rows and the time of calls go into the statistics of the store,
 * which therefore must outlive the statement. A null `statement_` means there is nothing left to
 * give back.
 */
#include "database/Statement.h"

#include "database/Database.h"
#include "database/SqliteError.h"
#include "database/Store.h"

#include <cassert>
#include <sqlite3.h>

namespace korvo {

// The source keeps null, so its destructor does nothing; otherwise one statement would go back to
// the cache twice.
StoreStatement::StoreStatement(StoreStatement&& other) noexcept
    : store_(other.store_), sql_(other.sql_), statement_(std::exchange(other.statement_, nullptr))
{
}

Outcome StoreStatement::bind(std::span<const Argument> arguments)
{
    assert(sqlite3_bind_parameter_count(statement_) == static_cast<int>(arguments.size()));
    int place = 0;
    for (const Argument& argument : arguments) {
        // SQLite counts parameters from 1, so the first argument goes to place 1.
        ++place;
        int result = SQLITE_OK;
        const Bytes bytes = argument.bytes_;
        const bool isInteger = argument.kind_ == Argument::Kind::integer;
        // An integer counts as 8 bytes, text and blobs by their length, and NULL as 0.
        store_->statistics_.boundBytes += isInteger ? sizeof argument.integer_ : bytes.size();
        switch (argument.kind_) {
        case Argument::Kind::null:
            break; // Without a value it is NULL.
        case Argument::Kind::integer:
            result = sqlite3_bind_int64(statement_, place, argument.integer_);
            break;
        // A missing address would make an empty value NULL.
        case Argument::Kind::text:
            result = sqlite3_bind_text64(statement_, place, bytes.empty() ? "" : asText(bytes).data(), bytes.size(),
                                         SQLITE_STATIC, SQLITE_UTF8);
            break;
        case Argument::Kind::blob:
            result = sqlite3_bind_blob64(statement_, place, bytes.empty() ? "" : static_cast<const void*>(bytes.data()),
                                         bytes.size(), SQLITE_STATIC);
            break;
        }
        if (result != SQLITE_OK)
            return sqliteError(store_->handle_, result);
    }
    return {};
}

Result<bool> StoreStatement::step()
{
    StoreStatistics& statistics = store_->statistics_;
    CallTimer timer(statistics.step);
    // The step is evaluated as an argument, so `end` runs only when it is over.
    const int result = timer.end(store_->handle_, sqlite3_step(statement_));
    if (result == SQLITE_ROW) {
        ++statistics.rows;
        return true;
    }
    if (result == SQLITE_DONE) {
        ++statistics.completed;
        return false;
    }
    return sqliteError(store_->handle_, result);
}

std::string_view StoreStatement::columnText(int column) const
{
    // The text has to be fetched before its length: SQLite may convert the value first, and the
    // length is that of the converted form. The integer 123 becomes three bytes.
    const unsigned char* text = sqlite3_column_text(statement_, column);
    if (!text)
        return {};
    return {reinterpret_cast<const char*>(text), static_cast<std::size_t>(sqlite3_column_bytes(statement_, column))};
}

Bytes StoreStatement::columnBlob(int column) const
{
    // SQLite returns no address for a blob of length zero either, so only `columnIsNull` tells it
    // from NULL.
    const void* bytes = sqlite3_column_blob(statement_, column);
    if (!bytes)
        return {};
    return {static_cast<const Byte*>(bytes), static_cast<std::size_t>(sqlite3_column_bytes(statement_, column))};
}

std::int64_t StoreStatement::columnInteger(int column) const
{
    return sqlite3_column_int64(statement_, column);
}

ColumnType StoreStatement::columnType(int column) const
{
    // Ask before reading the column as another type: after a conversion SQLite leaves this
    // undefined.
    return static_cast<ColumnType>(sqlite3_column_type(statement_, column));
}

int StoreStatement::columnCount() const
{
    return sqlite3_column_count(statement_);
}

void StoreStatement::release()
{
    // Cleared first, so the destructor does nothing after an early release.
    sqlite3_stmt* statement = std::exchange(statement_, nullptr);
    if (!statement)
        return;
    StoreStatistics& statistics = store_->statistics_;
    statistics.addWork(statement);
    CallTimer timer(statistics.finalize);
    // `sqlite3_reset` repeats the error of the last step. After a failed step this is false, and
    // the cache drops the statement.
    const bool reset = timer.end(store_->handle_, sqlite3_reset(statement)) == SQLITE_OK;
    // A reset keeps the old values. `bind` skips NULL arguments, so without this the next use
    // would see a leftover value there, or an address whose text is gone.
    if (reset)
        sqlite3_clear_bindings(statement);
    store_->database_.statements().giveBack(store_->handle_, sql_, statement, reset);
    statistics.takeBack();
}

} // namespace korvo
