#pragma once

#include "client/log/timing/Names.h"

#include <array>
#include <mutex>

namespace korvo::timing {

// Says what work waited for that had to wait for the store: other writes, other reads, or something else. As soon as
// anything doesn't add up, it says nothing any more instead of something wrong. For all threads.
class StoreTiming {
public:
    enum class Kind : std::uint8_t { persist, savedRead };
    using Counts = std::array<std::uint64_t, 2>; // by kind
    using Depths = std::array<std::uint64_t, 8>; // by the writes that were queued, 7 and more as one

    struct Point {
        std::uint64_t instant = 0, persist = 0, read = 0;
    };
    struct Submission {
        Kind kind = Kind::persist;
        std::optional<Point> point;
    };
    struct Admission {
        Instant total, persist, read, unattributed;
    };
    struct Entry {
        std::optional<std::uint64_t> serial;
        Admission admission;
    };

    struct Snapshot {
        std::optional<Kind> active;
        std::uint64_t completedPersistNanoseconds = 0, completedReadNanoseconds = 0;
        bool ownerBound = false, valid = true;
        std::uint64_t clockFailures = 0;
        bool identityMismatch = false, invalidTransition = false, counterOverflow = false;
        Counts submitted{}, entered{}, completed{}, abandoned{};
        std::uint64_t outstanding = 0, queuedPersistence = 0, maximumQueuedPersistence = 0;
        Counts activePersistenceAtSubmission{};
        std::array<Depths, 2> queuedPersistenceAtSubmission{};
    };

    explicit StoreTiming(Instant (*clock)() = timing::now) : clock_(clock) {}

    Submission submit(Kind kind);
    Entry enter(const void* store, const Submission& submission); // on the store's thread, as is `leave`
    void leave(std::optional<std::uint64_t> serial);
    void complete(const Submission& submission, const std::optional<Entry>& entry); // none: it never began
    Snapshot snapshot() const;

private:
    struct Active {
        std::uint64_t serial;
        Kind kind;
        Instant start;
    };

    bool isValid() const;
    Instant readClock();
    std::optional<Point> pointAt(Instant instant);
    void count(std::uint64_t& number, std::uint64_t amount = 1);
    void takeFrom(std::uint64_t& number);
    Admission admissionBetween(const Point& from, const Point& to);

    Instant (*const clock_)();
    mutable std::mutex mutex_;
    const void* owner_ = nullptr;
    std::optional<Active> active_;
    std::uint64_t serial_ = 0;
    Instant lastClock_;
    Snapshot counted_; // all but `active`, `ownerBound` and `valid`
};

} // namespace korvo::timing
