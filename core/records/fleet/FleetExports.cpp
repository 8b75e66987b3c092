/*
 * Puts the readers of fleet answers and a FleetSchedule behind C functions. The two readers and
 * korvo_fleet_background_history need no state; the rest work on a FleetState that
 * korvo_fleet_init builds in the caller's memory and that findState looks up at the start of each
 * later call. Arguments are checked first, then the C++ code does the work, and its errors are
 * turned into a korvo_status by one of two maps. Result records are filled in after the last step
 * that can fail.
 */
#include "core/CallFrame.h"
#include "core/StateSizes.h"
#include "core/records/EventExport.h"
#include "core/records/fleet/FleetPage.h"
#include "core/records/fleet/FleetSchedule.h"

namespace korvo::core {
namespace {

// Callers rely on these layouts, so a field that moves has to fail the build here. A head is a
// target of 48 bytes followed by its cursor.
static_assert(sizeof(korvo_fleet_head) == 56 && offsetof(korvo_fleet_head, cursor) == 48);

static_assert(sizeof(korvo_fleet_page_result) == 24);
static_assert(offsetof(korvo_fleet_page_result, cursor) == 0);
static_assert(offsetof(korvo_fleet_page_result, length) == 8);
static_assert(offsetof(korvo_fleet_page_result, pruned) == 16);
static_assert(offsetof(korvo_fleet_page_result, retired) == 20);

// The ticket takes the first 16 bytes, lifetime and then serial, and the target the next 48, which
// puts `after` at 64.
static_assert(sizeof(korvo_fleet_work) == 80 && offsetof(korvo_fleet_ticket, serial) == 8);
static_assert(offsetof(korvo_fleet_work, target) == 16);
static_assert(offsetof(korvo_fleet_work, after) == 64);
static_assert(offsetof(korvo_fleet_work, through) == 72);

static_assert(sizeof(korvo_fleet_host_observation) == 32);
static_assert(offsetof(korvo_fleet_host_observation, pending) == 0);
static_assert(offsetof(korvo_fleet_host_observation, in_flight) == 4);
static_assert(offsetof(korvo_fleet_host_observation, paused) == 8);
static_assert(offsetof(korvo_fleet_host_observation, never_served) == 12);
static_assert(offsetof(korvo_fleet_host_observation, oldest_wait) == 16);
static_assert(offsetof(korvo_fleet_host_observation, without_clock) == 24);
static_assert(offsetof(korvo_fleet_host_observation, eligible) == 28);

// 40 bytes of totals and then the hosts: 4136 - 40 = 4096, which is room for 128 host records of
// 32 bytes.
static_assert(sizeof(korvo_fleet_observation_record) == 4136);
static_assert(offsetof(korvo_fleet_observation_record, queued) == 0);
static_assert(offsetof(korvo_fleet_observation_record, in_flight) == 4);
static_assert(offsetof(korvo_fleet_observation_record, queued_peak) == 8);
static_assert(offsetof(korvo_fleet_observation_record, hosts) == 12);
static_assert(offsetof(korvo_fleet_observation_record, longest_residence) == 16);
static_assert(offsetof(korvo_fleet_observation_record, residences_missing) == 24);
static_assert(offsetof(korvo_fleet_observation_record, tickets_issued) == 32);
static_assert(offsetof(korvo_fleet_observation_record, host) == 40);

// The header holds the tag and the address the state was built at, so a state whose bytes were
// copied elsewhere no longer agrees with its own header. The lifetime goes into each ticket and
// tells this state's tickets from those of an earlier one in the same memory.
struct FleetState {
    static constexpr std::uint64_t tag = stateTag("krvfleet");

    StateHeader header;
    std::uint64_t lifetime;
    FleetSchedule schedule;
};
// Callers provide stateSize::fleet bytes, so a schedule that outgrows them must not compile.
static_assert(sizeof(FleetState) <= stateSize::fleet && alignof(FleetState) == 8);

constexpr auto pageRules = std::to_array<StatusRule>({
    {Error::OutOfMemory, KORVO_TOO_SHORT}, // the scratch memory is the caller's
    {Error::BufferTooSmall, KORVO_TOO_SHORT},
    {Error::WrongTarget, KORVO_WRONG_TARGET},
    {Error::WrongHost, KORVO_WRONG_TARGET},
});
// An error without a rule becomes KORVO_MALFORMED, so a new kind of error needs a rule if callers
// are to tell it apart.
constexpr StatusMap pageStatuses{pageRules, KORVO_MALFORMED};

constexpr auto scheduleRules = std::to_array<StatusRule>({
    {Error::QueueFull, KORVO_TOO_LARGE},
    {Error::RevisionExhausted, KORVO_BAD_STATE},
    {Error::StalePlan, KORVO_STALE_TICKET},
});
constexpr StatusMap scheduleStatuses{scheduleRules};

// Null where the state is refused, or touched by what the caller wants written or read.
FleetState* findState(void* memory, std::initializer_list<Memory> outputs = {}, Memory input = {})
{
    // The state counts as memory that is written, so it is compared with the outputs and with the
    // input as well. This comes before the lookup, so overlapping arguments are refused whatever
    // the state holds.
    if (!areSeparate(outputs, {input}) || !areSeparate({{memory, stateSize::fleet}}, outputs) ||
        !areSeparate({{memory, stateSize::fleet}}, {input}))
        return nullptr;
    return stateAt<FleetState>(memory);
}

// The values go by position, so their order has to follow the fields of
// korvo_fleet_host_observation.
korvo_fleet_host_observation exportHost(const FleetSchedule::HostObservation& host)
{
    return {host.pending,    host.inFlight,     host.paused,  host.neverServed,
            host.oldestWait, host.withoutClock, host.eligible};
}

} // namespace
} // namespace korvo::core

using namespace korvo;
using namespace korvo::core;

korvo_status korvo_fleet_heads_read(const uint8_t* list, size_t length, const uint8_t* host, korvo_fleet_head* heads,
                                    size_t capacity, size_t* count)
{
    // The capacity is tested first: it keeps the multiplication from overflowing and
    // `first(capacity)` within the 128 places of `room`.
    if (capacity > maximumFleetHeads || heads == nullptr ||
        !areSeparate({{heads, capacity * sizeof *heads}, memoryOf(count)}, {{list, length}, {host, 16}}))
        return KORVO_INVALID_ARGUMENT;
    // The heads are read into local memory, so the caller's array stays as it was when the list is
    // refused.
    std::array<FleetHead, maximumFleetHeads> room;
    const auto read = readFleetHeads({list, length}, valueAt<HostId>(host), std::span(room).first(capacity));
    if (!read)
        return pageStatuses(read.error());
    std::ranges::transform(std::span(room).first(*read), heads, [](const FleetHead& head) {
        return korvo_fleet_head{exportTarget(head.target), head.cursor};
    });
    *count = *read;
    return KORVO_SUCCESS;
}

korvo_status korvo_fleet_page(const uint8_t* answer, size_t length, const uint8_t* request, size_t request_length,
                              const korvo_target* target, uint64_t after, uint8_t* scratch, size_t scratch_length,
                              uint8_t* batch, size_t capacity, korvo_fleet_page_result* result)
{
    // The page's batch may lie in the answer or in the scratch memory and is copied to `batch`
    // later, so these areas must not overlap.
    if (!areSeparate({{scratch, scratch_length}, {batch, capacity}, memoryOf(result)},
                     {{answer, length}, {request, request_length}, memoryOf(target)}))
        return KORVO_INVALID_ARGUMENT;
    const auto page = readFleetPage({answer, length}, asText({request, request_length}), importTarget(*target), after,
                                    {scratch, scratch_length});
    if (!page)
        return pageStatuses(page.error());
    // A batch that doesn't fit gives KORVO_TOO_SHORT, the same status as scratch memory that ran
    // out, and `result` stays unwritten in both cases.
    std::size_t written = 0;
    if (const Outcome copied = copyOut(page->batch, {batch, capacity}, written); !copied)
        return pageStatuses(copied.error());
    *result = {page->cursor, written, page->pruned, page->retired};
    return KORVO_SUCCESS;
}

korvo_status korvo_fleet_init(void* memory, size_t length, uint64_t lifetime)
{
    // A lifetime of 0 is refused. korvo_fleet_next clears the work when there is none, so a ticket
    // of zeros can't match a state.
    if (memory == nullptr || length < stateSize::fleet ||
        reinterpret_cast<std::uintptr_t>(memory) % alignof(FleetState) != 0 || lifetime == 0)
        return KORVO_INVALID_ARGUMENT;
    // Whatever was in the memory is overwritten without being looked at. Calling this again on a
    // state in use drops its schedule.
    new (memory) FleetState{.header = {FleetState::tag, memory}, .lifetime = lifetime, .schedule = {}};
    return KORVO_SUCCESS;
}

korvo_status korvo_fleet_offer(void* memory, const korvo_target* target, uint64_t after, uint64_t through)
{
    FleetState* const state = findState(memory, {}, memoryOf(target));
    if (state == nullptr)
        return KORVO_INVALID_ARGUMENT;
    return statusOf(state->schedule.offer(importTarget(*target), after, through), scheduleStatuses);
}

korvo_status korvo_fleet_next(void* memory, korvo_fleet_work* work, uint32_t* found)
{
    FleetState* const state = findState(memory, {memoryOf(work), memoryOf(found)});
    if (state == nullptr)
        return KORVO_INVALID_ARGUMENT;
    // Finding no work is a success with `found` 0 and a cleared `work`. On an error neither of
    // them is written.
    const auto next = state->schedule.next();
    if (!next)
        return scheduleStatuses(next.error());
    *work = {};
    *found = next->has_value();
    if (const auto& item = *next)
        *work = {{state->lifetime, item->serial}, exportTarget(item->target), item->after, item->through};
    return KORVO_SUCCESS;
}

korvo_status korvo_fleet_complete(void* memory, uint64_t lifetime, uint64_t serial, uint64_t committed, uint32_t ending)
{
    FleetState* const state = findState(memory);
    // The bound has to come before the cast below, which takes the number as an Ending as it is.
    if (state == nullptr || ending > KORVO_FLEET_RETIRED)
        return KORVO_INVALID_ARGUMENT;
    // A serial means something within one lifetime. Serial 5 from lifetime 1 is stale once the
    // memory was set up again with lifetime 2, even if that schedule has given out a serial 5 too.
    if (lifetime != state->lifetime)
        return KORVO_STALE_TICKET;
    return statusOf(state->schedule.complete(serial, committed, static_cast<FleetSchedule::Ending>(ending)),
                    scheduleStatuses);
}

korvo_status korvo_fleet_resume(void* memory, const uint8_t* host)
{
    // A host id is read from exactly 16 bytes.
    FleetState* const state = findState(memory, {}, {host, 16});
    if (state == nullptr)
        return KORVO_INVALID_ARGUMENT;
    state->schedule.resume(valueAt<HostId>(host));
    return KORVO_SUCCESS;
}

korvo_status korvo_fleet_path(void* memory, uint32_t available, uint32_t constrained)
{
    FleetState* const state = findState(memory);
    // The flags come as integers, and a value other than 0 or 1 is refused rather than taken for
    // true.
    if (state == nullptr || available > 1 || constrained > 1)
        return KORVO_INVALID_ARGUMENT;
    state->schedule.setPath(available == 1, constrained == 1);
    return KORVO_SUCCESS;
}

korvo_status korvo_fleet_observation_clock(void* memory, uint64_t now)
{
    FleetState* const state = findState(memory);
    if (state == nullptr)
        return KORVO_INVALID_ARGUMENT;
    state->schedule.setClock(now);
    return KORVO_SUCCESS;
}

korvo_status korvo_fleet_observation(void* memory, korvo_fleet_observation_record* record)
{
    FleetState* const state = findState(memory, {memoryOf(record)});
    if (state == nullptr)
        return KORVO_INVALID_ARGUMENT;
    FleetSchedule::Observation seen;
    state->schedule.observe(seen);
    *record = {.queued = seen.queued,
               .in_flight = seen.inFlight,
               .queued_peak = seen.queuedPeak,
               .hosts = seen.hosts,
               .longest_residence = seen.longestResidence,
               .residences_missing = seen.residencesMissing,
               .tickets_issued = seen.ticketsIssued,
               .host = {}};
    // The record's hosts were zeroed just before, so places that aren't filled here read as zeros.
    std::ranges::transform(seen.host, record->host, exportHost);
    return KORVO_SUCCESS;
}

korvo_status korvo_fleet_background_history(uint32_t profile, uint32_t* fetch)
{
    // Profile 0 sets `fetch` to 1 and profile 1 sets it to 0. From 2 on the profile is refused and
    // `fetch` stays as it was.
    enum : uint32_t { full = 0, glance = 1 };
    if (fetch == nullptr || profile > glance)
        return KORVO_INVALID_ARGUMENT;
    *fetch = profile == full;
    return KORVO_SUCCESS;
}
