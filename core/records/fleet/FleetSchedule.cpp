/*
 * Hands out history fetches as tickets and tracks what still waits. `offer` merges ranges into a
 * fixed table, `next` takes an item from the next computer in rotation and stamps it with a
 * serial, and `complete` takes that serial back and requeues, advances or removes the item.
 * `items_` and `owners_` run in parallel: a place is free when its owner is `nobody`, whatever its
 * item still holds. Each host's `items` has to equal its entries in `owners_`, because the
 * searches rely on that count.
 */
#include "core/records/fleet/FleetSchedule.h"

#include <algorithm>
#include <cstring>

namespace korvo::core {

FleetSchedule::FleetSchedule()
{
    // `offer` finds room by searching for `nobody`; any other byte would read as a place already
    // owned.
    owners_.fill(nobody);
}

Outcome FleetSchedule::offer(const SessionTarget& target, std::uint64_t after, std::uint64_t through)
{
    if (through < after)
        return Error::InvalidArgument;

    std::uint8_t host = findHost(target.host);
    if (const std::uint16_t known = host == nobody ? none : findItem(target, host); known != none) {
        Item& item = items_[known];
        item.through = std::max(item.through, through);
        // Work under way keeps its `after`, since `complete` measures progress against it.
        // Widening `through` is enough: a ticket for 0 to 5, widened to 9 and committed at 5,
        // stays queued for 5 to 9.
        if (item.serial != 0)
            return {};
        item.after = std::max(item.after, after);
        if (item.after >= item.through)
            remove(known);
        return {};
    }
    if (after == through)
        return {};

    // The place is found before a host slot is claimed, so a full table changes nothing.
    const std::uint16_t place = findItem(nobody, 0);
    if (place == none)
        return Error::QueueFull;
    if (host == nobody)
        host = addHost(target.host);
    if (host == nobody)
        return Error::QueueFull;
    items_[place] = {target, after, through, 0, now_, false};
    owners_[place] = host;
    ++hosts_[host].items;
    queuedPeak_ = std::max(queuedPeak_, ++queued_);
    return {};
}

Result<std::optional<FleetSchedule::Work>> FleetSchedule::next()
{
    if (inFlight_ >= inFlightLimit_)
        return std::nullopt;
    if (lastSerial_ == std::numeric_limits<std::uint64_t>::max())
        return Error::RevisionExhausted;

    for (std::size_t i = 0; i < maximumHosts; ++i) {
        const auto index = static_cast<std::uint8_t>((nextHost_ + i) % maximumHosts);
        Host& host = hosts_[index];
        if (host.items == 0 || host.underWay != none || host.paused)
            continue;

        // Finds one for certain, as `items` isn't 0, and none of this host's items is under way.
        const std::uint16_t place = findItem(index, host.searchFrom);
        Item& item = items_[place];
        item.serial = ++lastSerial_;
        item.served = true;
        // Both conditions protect the unsigned subtraction in `waited`: an item offered without a
        // clock has no start, and a clock behind it would give a huge wait.
        if (item.offered != 0 && now_ >= item.offered)
            longestResidence_ = std::max(longestResidence_, waited(item));
        else if (residencesMissing_ != std::numeric_limits<std::uint64_t>::max())
            ++residencesMissing_;
        ++inFlight_;
        host.underWay = place;
        host.searchFrom = static_cast<std::uint16_t>((place + 1) % maximumWork);
        nextHost_ = static_cast<std::uint8_t>((index + 1) % maximumHosts);
        return Work{item.serial, item.target, item.after, item.through};
    }
    return std::nullopt;
}

Outcome FleetSchedule::complete(std::uint64_t serial, std::uint64_t committed, Ending ending)
{
    const auto host = std::ranges::find_if(hosts_, [&](const Host& each) {
        return each.underWay != none && items_[each.underWay].serial == serial;
    });
    if (serial == 0 || host == hosts_.end())
        return Error::StalePlan;
    const std::uint16_t place = host->underWay;
    Item& item = items_[place];
    // Checked before any change, so the ticket can still be completed after a refusal.
    if (ending == Ending::Committed && committed <= item.after)
        return Error::InvalidArgument;

    item.serial = 0;
    // The wait starts over here; time in flight isn't part of it.
    item.offered = now_;
    host->underWay = none;
    --inFlight_;
    if (ending == Ending::Failed)
        host->paused = true;
    if (ending == Ending::Committed)
        item.after = committed;
    // `through` may have grown since the ticket was handed out, so a commit at the ticket's end
    // need not finish the item. `Retired` drops it even then.
    if (ending == Ending::Retired || (ending == Ending::Committed && item.after >= item.through))
        remove(place);
    return {};
}

void FleetSchedule::resume(const HostId& host)
{
    if (const std::uint8_t index = findHost(host); index != nobody)
        hosts_[index].paused = false;
}

void FleetSchedule::setPath(bool available, bool constrained)
{
    inFlightLimit_ = !available ? 0 : constrained ? 1 : 4;
}

void FleetSchedule::observe(Observation& into) const
{
    into = {queued_, inFlight_, queuedPeak_, 0, longestResidence_, residencesMissing_, lastSerial_, {}};
    // This pass goes first because eligibility below reads `paused` from the output.
    for (std::size_t i = 0; i < maximumHosts; ++i) {
        into.hosts += hosts_[i].items != 0;
        into.host[i].paused = hosts_[i].paused;
    }
    for (std::size_t place = 0; place < maximumWork; ++place) {
        if (owners_[place] == nobody)
            continue;
        const Item& item = items_[place];
        HostObservation& host = into.host[owners_[place]];
        ++host.pending;
        host.neverServed += !item.served;
        if (item.serial != 0) {
            ++host.inFlight;
            continue;
        }
        // Neither a failure nor the path holds this item up. It counts even while its computer has
        // another request under way.
        host.eligible += !host.paused && inFlightLimit_ > 0;
        if (item.offered != 0 && now_ >= item.offered)
            host.oldestWait = std::max(host.oldestWait, waited(item));
        else
            ++host.withoutClock;
    }
}

// The first item of this owner from a place on, around the end.
std::uint16_t FleetSchedule::findItem(std::uint8_t host, std::uint16_t from) const
{
    const std::uint8_t* begin = owners_.data();
    // `memchr` compares single bytes, as the owners are. From 4090 it looks at the last 6 places,
    // then at the first 4090.
    const void* found = std::memchr(begin + from, host, maximumWork - from);
    if (!found)
        found = std::memchr(begin, host, from);
    return found ? static_cast<std::uint16_t>(static_cast<const std::uint8_t*>(found) - begin) : none;
}

std::uint16_t FleetSchedule::findItem(const SessionTarget& target, std::uint8_t host) const
{
    std::size_t left = hosts_[host].items;
    // `place` has no bound of its own: the loop ends by counting down the host's items, so that
    // count has to be exact.
    for (std::size_t place = 0; left != 0; ++place) {
        if (owners_[place] != host)
            continue;
        if (items_[place].target == target)
            return static_cast<std::uint16_t>(place);
        --left;
    }
    return none;
}

std::uint8_t FleetSchedule::findHost(const HostId& id) const
{
    // A freed slot keeps its old id, so the id alone proves nothing.
    const auto found = std::ranges::find_if(hosts_, [&](const Host& host) { return host.items != 0 && host.id == id; });
    return found == hosts_.end() ? nobody : static_cast<std::uint8_t>(found - hosts_.begin());
}

// Resets the slot, so an earlier computer's turn and pause don't carry over. The caller has to
// raise `items`, or the slot still counts as free.
std::uint8_t FleetSchedule::addHost(const HostId& id)
{
    const auto free = std::ranges::find(hosts_, 0, &Host::items);
    if (free == hosts_.end())
        return nobody;
    *free = {.id = id};
    return static_cast<std::uint8_t>(free - hosts_.begin());
}

std::uint64_t FleetSchedule::waited(const Item& item) const
{
    return now_ - item.offered;
}

// The item must not be under way: `underWay` and `inFlight_` aren't touched here.
void FleetSchedule::remove(std::uint16_t index)
{
    Host& host = hosts_[owners_[index]];
    if (--host.items == 0)
        host.paused = false; // nobody's place shows nothing
    owners_[index] = nobody;
    --queued_;
}

} // namespace korvo::core
