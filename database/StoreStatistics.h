#pragma once

#include "base/LatencyHistogram.h"

#include <string_view>

struct sqlite3;
struct sqlite3_stmt;

namespace korvo {

// What one connection did and how long it took, for diagnostics. Plain counters of the thread that uses the
// connection; they stop at their largest value.
struct StoreStatistics {
    static constexpr std::array<std::string_view, 5> failureNames = {"busy", "full", "corrupt", "out_of_memory",
                                                                     "other"};

    struct Timed {
        LatencyHistogram success;
        LatencyHistogram failed;
        std::array<std::uint64_t, failureNames.size()> failureCounts{};
    };

    Timed prepare;
    Timed step;
    Timed finalize; // giving a statement back
    Timed begin;
    Timed commit;
    Timed certify; // until a commit was on disk
    LatencyHistogram writerWait;

    std::uint64_t rows = 0;
    std::uint64_t completed = 0;
    std::uint64_t activeStatements = 0;
    std::uint64_t peakActiveStatements = 0;
    std::uint64_t boundBytes = 0;

    // What SQLite says about the statements.
    struct Work {
        std::uint64_t vmSteps = 0;
        std::uint64_t fullscanSteps = 0;
        std::uint64_t sorts = 0;
        std::uint64_t automaticIndexRows = 0;
        std::uint64_t reprepares = 0;
        std::uint64_t statementPeakBytes = 0;
        std::uint64_t unavailable = 0;
    } work;

    void addWork(sqlite3_stmt* statement);
    void lend();
    void takeBack();
};

// Times one call of SQLite, from here to `end`, and gives back what it returned.
class CallTimer {
public:
    explicit CallTimer(StoreStatistics::Timed& calls);
    int end(sqlite3* connection, int result);

private:
    StoreStatistics::Timed& calls_;
    std::int64_t start_;
};

} // namespace korvo
