/*
 * Keeps prepared statements in a fixed table, so that the same text on the same connection needn't
 * be compiled again. Text and connection give a home place, and only that place and the seven
 * after it are searched. `take` marks a match as lent and returns null on a miss, when the caller
 * compiles; `giveBack` makes a lent statement idle again or finds room for a new one. A spin lock
 * guards table and counters, so nothing may wait for a connection while holding it, except
 * `forget`, whose connection is about to close.
 */
#include "database/StatementCache.h"

#include <algorithm>
#include <bit>
#include <cstring>
#include <mutex>
#include <sqlite3.h>

namespace korvo {
namespace {

// Where a statement's eight places begin: its text and connection, well mixed.
std::size_t homeOf(sqlite3* connection, Sql sql)
{
    std::uint64_t mixed = sql.hash() ^ std::bit_cast<std::uintptr_t>(connection);
    // Addresses of connections differ in few bits. Folding the upper half in and multiplying
    // spreads them, and the upper half of the product is mixed best.
    mixed = (mixed ^ (mixed >> 32)) * 0xd6e8feb86659fd93;
    return static_cast<std::size_t>(mixed >> 32);
}

void count(std::uint64_t& counter)
{
    // Stays at the highest value instead of starting again from 0.
    if (counter != UINT64_MAX)
        ++counter;
}

// Finalizing waits for the statement's connection, which another thread may be using for long: then leave it alone.
bool finalizeAtRest(sqlite3_stmt* statement)
{
    sqlite3_mutex* connection = sqlite3_db_mutex(sqlite3_db_handle(statement));
    // The caller holds the spin lock, so waiting here would keep every other user of the cache
    // spinning.
    if (sqlite3_mutex_try(connection) != SQLITE_OK)
        return false;
    // Finalizing takes the connection's mutex again, which works because SQLite makes it
    // recursive.
    sqlite3_finalize(statement);
    sqlite3_mutex_leave(connection);
    return true;
}

} // namespace

void StatementCache::SpinLock::lock()
{
    while (taken_.test_and_set(std::memory_order_acquire)) {
        // Only reads while the lock is taken, so that waiting threads don't keep pulling the cache
        // line from each other.
        while (taken_.test(std::memory_order_relaxed))
            __builtin_ia32_pause();
    }
}

template <class Fits>
StatementCache::Slot* StatementCache::find(std::size_t home, Fits fits)
{
    for (std::size_t step = 0; step < window; ++step) {
        // Wraps at the end of the table: from home 510 the places are 510, 511 and 0 to 5.
        if (Slot& place = slots_[(home + step) % size]; fits(place))
            return &place;
    }
    return nullptr;
}

sqlite3_stmt* StatementCache::take(sqlite3* connection, Sql sql)
{
    const std::size_t home = homeOf(connection, sql);
    const std::scoped_lock lock(lock_);
    // Different texts and connections can share a home, so both are compared in full.
    Slot* kept = find(home, [&](const Slot& place) {
        return place.statement && !place.lent && sqlite3_db_handle(place.statement) == connection &&
            std::strcmp(sqlite3_sql(place.statement), sql.text()) == 0;
    });
    if (!kept) {
        count(counters_.compiles);
        return nullptr;
    }
    kept->lent = true;
    count(counters_.hits);
    return kept->statement;
}

void StatementCache::giveBack(sqlite3* connection, Sql sql, sqlite3_stmt* statement, bool resetSucceeded)
{
    const std::size_t home = homeOf(connection, sql);
    {
        const std::scoped_lock lock(lock_);
        // A lent statement is found by its address; a freshly prepared one has no place yet.
        Slot* own = find(home, [&](const Slot& place) { return place.statement == statement; });
        if (own && resetSucceeded) {
            own->lent = false;
            return;
        }
        // The place is emptied before the statement is finalized below, so that no dead address
        // stays in the table.
        if (own)
            *own = {};
        if (Slot* free = resetSucceeded ? makeRoom(home) : nullptr) {
            *free = {statement, false};
            return;
        }
        count(counters_.discarded);
    }
    // Done after the spin lock is released, because it may wait for the connection.
    sqlite3_finalize(statement);
}

StatementCache::Slot* StatementCache::makeRoom(std::size_t home)
{
    if (Slot* free = find(home, [](const Slot& place) { return !place.statement; }))
        return free;
    // The search itself finalizes the first idle statement it can. The place returned still holds
    // the dead address, so the caller must overwrite it under the same lock.
    Slot* idle = find(home, [](const Slot& place) { return !place.lent && finalizeAtRest(place.statement); });
    if (idle)
        count(counters_.evictions);
    return idle;
}

void StatementCache::forget(sqlite3* connection)
{
    const std::scoped_lock lock(lock_);
    for (Slot& place : slots_) {
        // Statements that are still lent stay in the table, so they have to be given back before
        // this is called.
        if (place.statement && !place.lent && sqlite3_db_handle(place.statement) == connection) {
            sqlite3_finalize(place.statement);
            place = {};
        }
    }
}

StatementCache::Counters StatementCache::counters()
{
    const std::scoped_lock lock(lock_);
    // Counts the places that hold a statement, lent or idle.
    counters_.kept = static_cast<std::uint64_t>(std::ranges::count_if(slots_, &Slot::statement));
    return counters_;
}

} // namespace korvo
