/*
 * Splits the time that work waited for the store into writes, reads and a rest. `submit` and
 * `enter` each take a point, which is the clock together with the write and read time added up so
 * far, and the difference of the two points is the admission. `leave` adds the finished work to
 * those sums, and `complete` settles the counts, even for work that never began. The counters
 * share one mutex, and a failed check makes them invalid for good, after which no more points are
 * taken.
 */
#include "client/log/timing/StoreTiming.h"

#include <algorithm>

namespace korvo::timing {
namespace {

std::size_t placeOf(StoreTiming::Kind kind)
{
    return static_cast<std::size_t>(kind);
}

} // namespace

bool StoreTiming::isValid() const
{
    return counted_.clockFailures == 0 && !counted_.identityMismatch && !counted_.invalidTransition &&
           !counted_.counterOverflow;
}

Instant StoreTiming::readClock()
{
    const Instant now = clock_();
    // The clock may stand still but not go back. A reading that fails isn't kept, so the next one
    // is compared with the last good one.
    if (!now || (lastClock_ && *now < *lastClock_)) {
        count(counted_.clockFailures);
        return std::nullopt;
    }
    lastClock_ = now;
    return now;
}

void StoreTiming::count(std::uint64_t& number, std::uint64_t amount)
{
    counted_.counterOverflow |= !add(number, amount);
}

void StoreTiming::takeFrom(std::uint64_t& number)
{
    // Taking from 0 would wrap round to a huge number, so it's noted as an invalid transition and
    // the number stays.
    if (number == 0)
        counted_.invalidTransition = true;
    else
        --number;
}

// The time spent on writes and reads until then, that of the running one included.
std::optional<StoreTiming::Point> StoreTiming::pointAt(Instant instant)
{
    if (!isValid() || !instant)
        return std::nullopt;
    Point point{*instant, counted_.completedPersistNanoseconds, counted_.completedReadNanoseconds};
    if (active_) {
        if (!active_->start || *active_->start > *instant)
            return std::nullopt;
        // This adds to the local point, not to the sums. With 100 ns of finished writes and a
        // write running since 1000, the point at 1030 holds 130 ns of writes.
        count(active_->kind == Kind::persist ? point.persist : point.read, *instant - *active_->start);
        if (counted_.counterOverflow)
            return std::nullopt;
    }
    return point;
}

StoreTiming::Submission StoreTiming::submit(Kind kind)
{
    const std::scoped_lock lock(mutex_);
    const Submission submission{kind, pointAt(readClock())};
    count(counted_.submitted[placeOf(kind)]);
    count(counted_.outstanding);
    Depths& depths = counted_.queuedPersistenceAtSubmission[placeOf(kind)];
    // The depth is taken before this submission joins the queue, so a first write is counted at 0.
    // With 9 writes queued, the last of the 8 places is used.
    count(depths[std::min<std::uint64_t>(counted_.queuedPersistence, depths.size() - 1)]);
    if (active_ && active_->kind == Kind::persist)
        count(counted_.activePersistenceAtSubmission[placeOf(kind)]);
    if (kind == Kind::persist) {
        count(counted_.queuedPersistence);
        counted_.maximumQueuedPersistence = std::max(counted_.maximumQueuedPersistence, counted_.queuedPersistence);
    }
    return submission;
}

StoreTiming::Admission StoreTiming::admissionBetween(const Point& from, const Point& to)
{
    const std::uint64_t total = to.instant - from.instant;
    const std::uint64_t persist = to.persist - from.persist;
    const std::uint64_t read = to.read - from.read;
    // The unsigned differences above may have wrapped, and these comparisons discard them before
    // use. `persist > total` has to come before `total - persist`. A total of 100 with 60 of
    // writes and 30 of reads leaves 10 unattributed.
    if (to.instant < from.instant || to.persist < from.persist || to.read < from.read || persist > total ||
        read > total - persist) {
        counted_.invalidTransition = true;
        return {};
    }
    return {total, persist, read, total - persist - read};
}

StoreTiming::Entry StoreTiming::enter(const void* store, const Submission& submission)
{
    const std::scoped_lock lock(mutex_);
    const Instant now = readClock();
    // The first store to enter becomes the owner, and any other one after it is a mismatch.
    if (!owner_)
        owner_ = store;
    counted_.identityMismatch |= !store || store != owner_;
    count(counted_.entered[placeOf(submission.kind)]);
    if (submission.kind == Kind::persist)
        takeFrom(counted_.queuedPersistence);

    Entry entry;
    // The point is taken before this work becomes the active one, so its own time isn't part of
    // what it waited for.
    if (const auto point = pointAt(now); point && submission.point)
        entry.admission = admissionBetween(*submission.point, *point);
    if (active_) {
        counted_.invalidTransition = true;
        return {};
    }
    count(serial_);
    // Once something is invalid there is no start, and `leave` then adds no time for this work.
    active_ = {serial_, submission.kind, isValid() ? now : std::nullopt};
    entry.serial = serial_;
    return entry;
}

void StoreTiming::leave(std::optional<std::uint64_t> serial)
{
    const std::scoped_lock lock(mutex_);
    const Instant now = readClock();
    if (!serial || !active_ || active_->serial != *serial) {
        counted_.invalidTransition = true;
        return;
    }
    // From here on nothing is active, even if the time below can't be added.
    const Active left = *std::exchange(active_, std::nullopt);
    if (isValid() && left.start && now && *now >= *left.start)
        count(left.kind == Kind::persist ? counted_.completedPersistNanoseconds : counted_.completedReadNanoseconds,
              *now - *left.start);
}

void StoreTiming::complete(const Submission& submission, const std::optional<Entry>& entry)
{
    const std::scoped_lock lock(mutex_);
    count(counted_.completed[placeOf(submission.kind)]);
    takeFrom(counted_.outstanding);
    if (!entry) {
        count(counted_.abandoned[placeOf(submission.kind)]);
        // `enter` would have taken this write out of the queue, but it wasn't reached.
        if (submission.kind == Kind::persist)
            takeFrom(counted_.queuedPersistence);
    } else if (entry->serial && active_ && active_->serial == *entry->serial) { // it began but never left
        counted_.invalidTransition = true;
        active_.reset();
    }
}

StoreTiming::Snapshot StoreTiming::snapshot() const
{
    const std::scoped_lock lock(mutex_);
    Snapshot snapshot = counted_;
    if (active_)
        snapshot.active = active_->kind;
    snapshot.ownerBound = owner_ != nullptr;
    snapshot.valid = isValid();
    return snapshot;
}

} // namespace korvo::timing
