/*
 * Keeps entries and leases in two fixed arrays, where id 0 marks a free place, and takes ids and
 * times of use from one growing serial. `acquire` and `resize` work on a copy and assign it back
 * at the end, so a refusal changes nothing; the other changes are made in place. Whatever leaves
 * goes through `evict`, which notes its target in the plan.
 */
#include "core/decisions/Residency.h"

#include <algorithm>

namespace korvo::core {

std::optional<Residency::Plan> Residency::acquire(const SessionTarget& target, std::uint64_t bytes)
{
    Residency next = *this; // a refusal leaves everything as it was
    Plan plan;
    Lease* const lease = std::ranges::find(next.leases_, std::uint64_t{0}, &Lease::id);
    if (bytes > limits_.bytes || lease == next.leases_.end())
        return std::nullopt;

    const auto isThis = [&](const Entry& one) { return one.id != 0 && one.target == target; };
    Entry* entry = std::ranges::find_if(next.entries_, isThis);
    plan.reused = entry != next.entries_.end();
    // Reuse never shrinks an entry: one of 40 asked for 80 needs 40 more, asked for 20 it needs 0
    // and stays at 40.
    const std::uint64_t more = plan.reused ? std::max(bytes, entry->bytes) - entry->bytes : bytes;
    // The reused entry is excepted because it may be warm, and would otherwise be evicted to make
    // room for itself.
    if (!next.makeRoom(more, plan.reused ? entry : nullptr, plan))
        return std::nullopt;
    if (!plan.reused) {
        // The budget can suffice while all places are taken. Then a warm entry gives up its place,
        // and `entry` points at it once `evict` has emptied it.
        entry = std::ranges::find(next.entries_, std::uint64_t{0}, &Entry::id);
        if (entry == next.entries_.end() && (entry = next.longestUnused(nullptr)) != nullptr)
            next.evict(*entry, plan);
        if (entry == nullptr)
            return std::nullopt;
        *entry = {.id = ++next.serial_, .target = target};
    }
    entry->bytes += more;
    // The first acquisition gives entry id 1, then 2 as both its time of use and its lease id.
    entry->touched = ++next.serial_;
    plan.lease = *lease = {.entry = entry->id, .id = next.serial_};
    *this = next;
    return plan;
}

std::optional<Residency::Plan> Residency::release(const Lease& lease)
{
    Lease* const held = findLease(lease);
    if (held == nullptr)
        return std::nullopt;
    *held = {};
    // The entry is there, since `evict` clears an entry's leases along with it. It is touched
    // before the trimming, so that it counts as the one used last.
    findEntry(lease.entry)->touched = ++serial_;
    Plan plan{.lease = lease};
    trimWarm(limits_.warm, plan);
    return plan;
}

std::optional<Residency::Plan> Residency::resize(const Lease& lease, std::uint64_t bytes)
{
    Residency next = *this;
    if (next.findLease(lease) == nullptr)
        return std::nullopt;
    Entry& entry = *next.findEntry(lease.entry);
    Plan plan{.lease = lease};
    if ((bytes < entry.bytes && next.holders(entry) > 1) || bytes > limits_.bytes ||
        !next.makeRoom(std::max(bytes, entry.bytes) - entry.bytes, &entry, plan))
        return std::nullopt;
    // Set after `makeRoom`, which still counts the old size and asks for the growth on top.
    entry.bytes = bytes;
    *this = next;
    return plan;
}

Residency::Plan Residency::dropWarm()
{
    Plan plan;
    trimWarm(0, plan);
    return plan;
}

Residency::Plan Residency::drop(const SessionTarget& target)
{
    return dropIf([&](const Entry& entry) { return entry.target == target; });
}

Residency::Plan Residency::drop(const HostId& host)
{
    return dropIf([&](const Entry& entry) { return entry.target.host == host; });
}

Residency::Plan Residency::dropAll()
{
    return dropIf([](const Entry&) { return true; });
}

template <class Predicate>
Residency::Plan Residency::dropIf(Predicate predicate)
{
    Plan plan;
    for (Entry& entry : entries_)
        if (entry.id != 0 && predicate(entry))
            evict(entry, plan);
    return plan;
}

Residency::Counts Residency::counts() const
{
    Counts counts;
    for (const Entry& entry : entries_) {
        if (entry.id == 0)
            continue;
        ++(holders(entry) != 0 ? counts.active : counts.warm);
        counts.bytes += entry.bytes;
    }
    counts.leases = static_cast<std::uint32_t>(mostLeases - std::ranges::count(leases_, std::uint64_t{0}, &Lease::id));
    return counts;
}

Residency::Entry* Residency::findEntry(std::uint64_t id)
{
    return std::ranges::find(entries_, id, &Entry::id);
}

Residency::Lease* Residency::findLease(const Lease& lease)
{
    // Free places hold id 0, so an empty lease would match one of them without this test.
    const auto found = lease.id != 0 ? std::ranges::find(leases_, lease) : leases_.end();
    return found == leases_.end() ? nullptr : found;
}

// For a free entry this would count the free leases, whose entry is 0 too; callers rule out id 0
// first.
std::size_t Residency::holders(const Entry& entry) const
{
    return static_cast<std::size_t>(std::ranges::count(leases_, entry.id, &Lease::entry));
}

Residency::Entry* Residency::longestUnused(const Entry* except)
{
    Entry* longest = nullptr;
    for (Entry& entry : entries_) {
        const bool isWarm = entry.id != 0 && &entry != except && holders(entry) == 0;
        if (isWarm && (longest == nullptr || entry.touched < longest->touched))
            longest = &entry;
    }
    return longest;
}

void Residency::evict(Entry& entry, Plan& plan)
{
    plan.evicted.push_back(entry.target);
    // Must come before the entry is emptied, as the comparison reads its id. Leases on a dropped
    // conversation end here, and releasing one later gives none.
    std::ranges::replace_if(leases_, [&](const Lease& lease) { return lease.entry == entry.id; }, Lease());
    entry = {};
}

bool Residency::makeRoom(std::uint64_t bytes, const Entry* except, Plan& plan)
{
    // The sum stays within the limit, so the subtraction can't wrap, whereas adding a huge request
    // could. With 120 of 160 used and 80 wanted, 40 are free and one warm entry of 40 has to go.
    while (limits_.bytes - counts().bytes < bytes) {
        Entry* const warm = longestUnused(except);
        if (warm == nullptr)
            return false;
        evict(*warm, plan);
    }
    return true;
}

void Residency::trimWarm(std::uint32_t most, Plan& plan)
{
    // More than `most` warm entries means at least one, so `longestUnused` isn't null here.
    while (counts().warm > most)
        evict(*longestUnused(nullptr), plan);
}

} // namespace korvo::core
