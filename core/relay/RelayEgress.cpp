/*
 * Keeps a fixed table of 32 slots, through which a record goes from queued to in flight to free
 * again. `offer` fills a slot, `plan` decides by the clock and has `take` move the oldest into a
 * batch, and `complete` or `cancel` frees slots. `reserveHttp` keeps its own schedule, which
 * `plan` doesn't consult, but both share `lastTime_`, so times must not go back from one to the
 * other. What can fail is done before a member changes.
 */
#include "core/relay/RelayEgress.h"

#include "core/records/InstanceNumbers.h"
#include "core/relay/RelayBatch.h"

#include <algorithm>

namespace korvo::core {
namespace {

constexpr std::uint64_t batchSpacing = 50'000'000;
constexpr std::uint64_t httpSpacing = 250'000'000;

constinit InstanceNumbers planners;

Result<std::uint64_t> later(std::uint64_t time, std::uint64_t spacing)
{
    // Compared this way round because `time + spacing` could wrap to a small number that looks
    // like the past.
    if (time > UINT64_MAX - spacing)
        return Error::RevisionExhausted;
    return time + spacing;
}

} // namespace

Result<RelayEgress> RelayEgress::begin(std::uint64_t now, Mode mode)
{
    RelayEgress planner;
    planner.nextBatch_ = TRY(later(now, batchSpacing));
    planner.owner_ = TRY(planners.take());
    planner.lastTime_ = now;
    planner.nextHttp_ = now;
    planner.mode_ = mode;
    return planner;
}

Result<RelayEgress::Ticket> RelayEgress::offer(const ChannelSessionId& session, Bytes frame)
{
    if (TRY(ChannelFrame::parse(frame)).session != session)
        return Error::WrongSession;
    // A freed slot is all zeros and would otherwise match a session of zeros.
    const auto isOfSession = [&](const Slot& slot) { return slot.state != SlotState::Free && slot.session == session; };
    if (std::ranges::any_of(slots_, isOfSession))
        return Error::OutOfOrder;
    const auto slot = std::ranges::find(slots_, SlotState::Free, &Slot::state);
    if (slot == slots_.end() || nextId_ == UINT64_MAX)
        return Error::SessionLimit;
    *slot = {.id = nextId_++,
             .batch = 0,
             .bytes = static_cast<std::uint32_t>(lengthPrefix + frame.size()),
             .session = session,
             .state = SlotState::Queued};
    return Ticket{owner_, slot->id};
}

Result<RelayEgress::Plan> RelayEgress::plan(std::uint64_t now, bool dispatch)
{
    if (now < lastTime_)
        return Error::Malformed;
    const auto isAny = [&](SlotState state) { return std::ranges::find(slots_, state, &Slot::state) != slots_.end(); };
    Plan plan{};
    if (!isAny(SlotState::Queued)) {
        plan.action = KORVO_EGRESS_IDLE;
    } else if (mode_ == Mode::WebSocket && isAny(SlotState::InFlight)) {
        plan.action = KORVO_EGRESS_BLOCKED;
    } else {
        plan.deadline = std::max(now, nextBatch_);
        plan.action = now < nextBatch_ ? KORVO_EGRESS_WAIT : dispatch ? KORVO_EGRESS_SEND : KORVO_EGRESS_READY;
    }
    if (plan.action == KORVO_EGRESS_SEND) {
        // The next time counts from `now`, not from the deadline: a batch due at 1,050 ms but sent
        // at 1,070 puts the next at 1,120. If this fails, no record has been taken yet.
        nextBatch_ = TRY(later(now, batchSpacing));
        take(plan);
    }
    lastTime_ = now;
    return plan;
}

// The oldest queued records that fit into one batch.
void RelayEgress::take(Plan& plan)
{
    std::array<Slot*, std::tuple_size_v<decltype(slots_)>> queued;
    auto end = queued.begin();
    for (Slot& slot : slots_)
        if (slot.state == SlotState::Queued)
            *end++ = &slot;
    // Slots are reused, so their order says nothing about age, but the ids do.
    std::sort(queued.begin(), end, [](const Slot* one, const Slot* other) { return one->id < other->id; });

    plan.batch = {owner_, queued.front()->id};
    // Stops at the first that doesn't fit, even if a smaller one behind it would, which keeps the
    // order. Three records of 262,148 bytes make 786,444; a fourth would make 1,048,592, over the
    // limit of 1,048,576.
    for (auto next = queued.begin(); next != end && plan.bytes + (*next)->bytes <= maximumBatch; ++next) {
        Slot& slot = **next;
        slot.state = SlotState::InFlight;
        slot.batch = plan.batch.id;
        plan.tickets[plan.count++] = {owner_, slot.id};
        plan.bytes += slot.bytes;
    }
}

Outcome RelayEgress::complete(const Ticket& batch)
{
    bool found = false;
    for (Slot& slot : slots_) {
        if (batch.owner == owner_ && slot.state == SlotState::InFlight && slot.batch == batch.id) {
            slot = {};
            found = true;
        }
    }
    if (!found)
        return Error::StalePlan;
    return {};
}

Result<bool> RelayEgress::cancel(const Ticket& ticket)
{
    const auto slot = std::ranges::find_if(
        slots_, [&](const Slot& used) { return used.state != SlotState::Free && used.id == ticket.id; });
    if (ticket.owner != owner_ || slot == slots_.end())
        return Error::StalePlan;
    // It keeps its slot, and its session stays taken, until `complete`.
    if (slot->state == SlotState::InFlight)
        return false;
    *slot = {};
    return true;
}

Result<std::uint64_t> RelayEgress::reserveHttp(std::uint64_t now)
{
    if (now < lastTime_)
        return Error::Malformed;
    const std::uint64_t start = std::max(now, nextHttp_);
    nextHttp_ = TRY(later(start, httpSpacing));
    // This is `now` and not `start`, which may lie ahead and would make the next call look too
    // early.
    lastTime_ = now;
    return start;
}

} // namespace korvo::core
