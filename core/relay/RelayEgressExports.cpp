/*
 * Lets C callers run a `RelayEgress` in memory they own. Init builds the planner there behind a
 * header with a tag and the memory's own address. Later calls go through `findPlanner`, which
 * refuses memory without a matching header, then hand over to the planner and turn its result into
 * a status. The memory must stay in place from init to deinit, which wipes it. There is no lock,
 * so calls on one state mustn't overlap.
 */
#include "base/Secret.h"
#include "core/CallFrame.h"
#include "core/StateSizes.h"
#include "core/relay/RelayEgress.h"

namespace korvo::core {
namespace {

struct EgressState {
    static constexpr std::uint64_t tag = stateTag("krvegrs1");

    StateHeader header;
    RelayEgress planner;
};
// Callers reserve the memory by this constant, so a change to the planner's members that alters
// the size must change it too.
static_assert(sizeof(EgressState) == stateSize::relayEgress && alignof(EgressState) == 8);

// The plan's layout is fixed for C callers: 32 tickets of 16 bytes fill 24 to 536, as many as the
// planner has slots.
static_assert(sizeof(korvo_plan_token) == 16 && sizeof(korvo_relay_egress_plan_record) == 552);
static_assert(offsetof(korvo_relay_egress_plan_record, batch) == 0);
static_assert(offsetof(korvo_relay_egress_plan_record, deadline) == 16);
static_assert(offsetof(korvo_relay_egress_plan_record, tickets) == 24);
static_assert(offsetof(korvo_relay_egress_plan_record, count) == 536);
static_assert(offsetof(korvo_relay_egress_plan_record, bytes) == 540);
static_assert(offsetof(korvo_relay_egress_plan_record, action) == 544);

// Null where the state is refused, or touched by what the caller wants written or read.
RelayEgress* findPlanner(void* memory, size_t length, std::initializer_list<Memory> outputs = {},
                         std::initializer_list<Memory> inputs = {})
{
    // Length and overlaps come first, so that the header is looked for only in memory long enough
    // to hold it. An output inside the state would overwrite the planner.
    if (length < stateSize::relayEgress || !areSeparate(outputs, inputs) ||
        !areSeparate({{memory, length}}, outputs))
        return nullptr;
    auto* state = stateAt<EgressState>(memory);
    return state != nullptr ? &state->planner : nullptr;
}

} // namespace
} // namespace korvo::core

using namespace korvo;
using namespace korvo::core;

korvo_status korvo_relay_egress_init(void* memory, size_t length, uint64_t now, uint32_t mode)
{
    // The mode is checked before the cast, because `plan` would treat any number other than
    // WebSocket as HTTP.
    if (!isSound({memory, length}) || reinterpret_cast<std::uintptr_t>(memory) % alignof(EgressState) != 0 ||
        length < stateSize::relayEgress || (mode != KORVO_EGRESS_WEBSOCKET && mode != KORVO_EGRESS_HTTP))
        return KORVO_INVALID_ARGUMENT;
    // Built outside the memory, which a refusal therefore leaves as it was.
    const auto planner = RelayEgress::begin(now, static_cast<RelayEgress::Mode>(mode));
    if (!planner)
        return channelStatuses(planner.error());
    new (memory) EgressState{.header = {EgressState::tag, memory}, .planner = *planner};
    return KORVO_SUCCESS;
}

korvo_status korvo_relay_egress_offer(void* state, size_t length, const uint8_t session[8], const uint8_t* record,
                                      size_t record_length, korvo_plan_token* ticket)
{
    RelayEgress* planner = findPlanner(state, length, {memoryOf(ticket)}, {{session, 8}, {record, record_length}});
    if (planner == nullptr)
        return KORVO_INVALID_ARGUMENT;
    // The planner notes the record's length but not its bytes, so the caller must keep those until
    // they are sent.
    return tell(planner->offer(valueAt<ChannelSessionId>(session), {record, record_length}), ticket);
}

korvo_status korvo_relay_egress_plan(void* state, size_t length, uint64_t now, uint32_t dispatch,
                                     korvo_relay_egress_plan_record* plan)
{
    RelayEgress* planner = findPlanner(state, length, {memoryOf(plan)});
    if (planner == nullptr || dispatch > 1)
        return KORVO_INVALID_ARGUMENT;
    return tell(planner->plan(now, dispatch == 1), plan);
}

korvo_status korvo_relay_egress_complete(void* state, size_t length, uint64_t owner, uint64_t batch)
{
    RelayEgress* planner = findPlanner(state, length);
    if (planner == nullptr)
        return KORVO_INVALID_ARGUMENT;
    // These are the two halves of the plan's `batch`, which equals the ticket of its first record.
    return statusOf(planner->complete({owner, batch}));
}

korvo_status korvo_relay_egress_cancel(void* state, size_t length, uint64_t owner, uint64_t id, uint8_t* cancelled)
{
    RelayEgress* planner = findPlanner(state, length, {memoryOf(cancelled)});
    if (planner == nullptr)
        return KORVO_INVALID_ARGUMENT;
    return tell(planner->cancel({owner, id}), cancelled);
}

korvo_status korvo_relay_egress_http(void* state, size_t length, uint64_t now, uint64_t* start)
{
    RelayEgress* planner = findPlanner(state, length, {memoryOf(start)});
    if (planner == nullptr)
        return KORVO_INVALID_ARGUMENT;
    return tell(planner->reserveHttp(now), start);
}

korvo_status korvo_relay_egress_deinit(void* state, size_t length)
{
    if (findPlanner(state, length) == nullptr)
        return KORVO_INVALID_ARGUMENT;
    // The header goes too, so later calls with this memory are refused until another init.
    wipe({static_cast<Byte*>(state), stateSize::relayEgress});
    return KORVO_SUCCESS;
}
