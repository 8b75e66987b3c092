#pragma once

#include "database/Statement.h"

#include <array>
#include <atomic>

struct sqlite3;

namespace korvo {

// Prepared statements of all connections, kept for the next request with the same text on the same connection. A
// statement stands in one of the eight places that follow from its text and connection. Nothing here allocates.
class StatementCache {
public:
    struct Counters {
        std::uint64_t hits = 0;
        std::uint64_t compiles = 0;
        std::uint64_t evictions = 0; // idle statements that made room
        std::uint64_t discarded = 0; // statements that were given back but not kept
        std::uint64_t kept = 0;      // places taken now
    };

    // An idle statement, reset and without arguments, now lent out; or none.
    sqlite3_stmt* take(sqlite3* connection, Sql sql);

    // Takes back a statement that was lent or freshly prepared. One whose reset failed isn't trusted again.
    void giveBack(sqlite3* connection, Sql sql, sqlite3_stmt* statement, bool resetSucceeded);

    // Before a connection is closed.
    void forget(sqlite3* connection);

    Counters counters();

private:
    static constexpr std::size_t size = 512;
    static constexpr std::size_t window = 8;

    struct Slot {
        sqlite3_stmt* statement = nullptr;
        bool lent = false;
    };

    // Held for a few hundred nanoseconds at most, so waiting is cheaper than sleeping.
    class SpinLock {
    public:
        void lock();
        void unlock() { taken_.clear(std::memory_order_release); }

    private:
        std::atomic_flag taken_;
    };

    template <class Fits>
    Slot* find(std::size_t home, Fits fits);
    Slot* makeRoom(std::size_t home);

    SpinLock lock_;
    std::array<Slot, size> slots_;
    Counters counters_;
};

} // namespace korvo
