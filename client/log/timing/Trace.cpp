/*
 * Keeps the latest intervals in a buffer of limited size and adds up bytes by layer and direction,
 * all under one mutex. An addition that fails sets a flag that stays set. `snapshot` copies
 * everything and sorts the copy, so the ring itself can stay out of order.
 */
#include "client/log/timing/Trace.h"

#include <algorithm>

namespace korvo::timing {
namespace {

constexpr std::size_t mostVersions = 4;

} // namespace

// A capacity of 0 becomes 1, so the remainder taken in `add` never divides by 0.
Trace::Trace(std::size_t capacity) : capacity_(std::clamp<std::size_t>(capacity, 1, maximumCapacity))
{
    records_.reserve(capacity_);
    // `count` finds its entry by the same rule, layer times 2 plus direction: place 5 is layer 2,
    // received.
    for (std::size_t place = 0; place < bytes_.size(); ++place)
        bytes_[place] = {.layer = static_cast<Layer>(place / 2), .direction = static_cast<Direction>(place % 2)};
}

void Trace::add(const Interval& interval)
{
    const std::scoped_lock lock(mutex_);
    // A start of 0 is that of a bare duration, which has no place on a timeline.
    if (!interval.start || !interval.end || *interval.start == 0 || *interval.end < *interval.start) {
        saturated_ |= !timing::add(unavailable_, 1);
        return;
    }
    const Record record{sequence_, interval};
    if (records_.size() < capacity_) {
        records_.push_back(record);
    } else {
        // The sequence moves on just for intervals that are kept, so it matches the places: with a
        // capacity of 4, number 5 replaces number 1 at place 1.
        records_[sequence_ % capacity_] = record;
        saturated_ |= !timing::add(overwritten_, 1);
    }
    saturated_ |= !timing::add(sequence_, 1);
}

void Trace::count(Layer layer, Direction direction, std::int64_t bytes)
{
    if (bytes < 0)
        return;
    const std::scoped_lock lock(mutex_);
    Bytes& counted = bytes_[static_cast<std::size_t>(layer) * 2 + static_cast<std::size_t>(direction)];
    saturated_ |= !timing::add(counted.count, static_cast<std::uint64_t>(bytes));
    saturated_ |= !timing::add(counted.observations, 1);
}

void Trace::observeSqlite(int version)
{
    const std::scoped_lock lock(mutex_);
    if (version > 0 && sqliteVersions_.size() < mostVersions && std::ranges::count(sqliteVersions_, version) == 0)
        sqliteVersions_.push_back(version);
}

Trace::Snapshot Trace::snapshot() const
{
    const std::scoped_lock lock(mutex_);
    Snapshot snapshot{records_,   {bytes_.begin(), bytes_.end()}, overwritten_, unavailable_, saturated_, capacity_,
                      sqliteVersions_};
    std::ranges::sort(snapshot.records, {}, &Record::sequence);
    std::ranges::sort(snapshot.sqliteVersions);
    return snapshot;
}

} // namespace korvo::timing
