/*
 * Offers `Replica` to C callers, who own the memory it lives in. Init places a `ReplicaState`
 * there, and later calls find it again through `stateAt`, which yields null for memory that isn't
 * a live state. Calls check their pointers before they touch the state, convert the C structs to
 * their C++ counterparts and turn the result into a status. Prepare clears its token at the start,
 * while extend needs the one it is given and only renews its id.
 */
#include "core/CallFrame.h"
#include "core/StateSizes.h"
#include "core/records/EventExport.h"
#include "core/records/InstanceNumbers.h"
#include "core/records/replica/Replica.h"

namespace korvo::core {
namespace {

// The header holds a tag and the state's own address, so a state copied to another place isn't
// accepted there.
struct ReplicaState {
    static constexpr std::uint64_t tag = stateTag("korvoRP1");

    StateHeader header;
    Replica replica;
};
static_assert(sizeof(ReplicaState) <= stateSize::replica && alignof(ReplicaState) == 8);

// These structs are shared with C callers, so a change of size or field offset has to break the
// build.
static_assert(sizeof(korvo_plan_token) == 16 && offsetof(korvo_plan_token, id) == 8);
static_assert(sizeof(korvo_replica_work) == 16 && offsetof(korvo_replica_work, comparisons) == 8);

// Each init takes a number from here. It becomes the owner in the replica's tokens, so one replica
// refuses a token with another's number.
constinit InstanceNumbers instances;

Memory stateMemory(const void* state)
{
    return {state, stateSize::replica};
}

Replica::Token tokenAt(const korvo_plan_token* token)
{
    return {token->owner, token->id};
}

template <class Work>
korvo_status withReplica(void* memory, Work work)
{
    auto* const state = stateAt<ReplicaState>(memory);
    if (state == nullptr)
        return KORVO_BAD_STATE;
    return statusOf(work(state->replica));
}

korvo_status prepare(void* memory, const uint8_t* source, Bytes batch, uint32_t* mask, korvo_plan_token* token,
                     CursorTable::Work& work)
{
    if (mask == nullptr)
        return KORVO_INVALID_ARGUMENT;
    *mask = 0;
    if (token == nullptr)
        return KORVO_INVALID_ARGUMENT;
    *token = {};
    // By now mask and token are cleared, so a caller who ignores a failure finds no events marked
    // as new and no usable token.
    if (memory == nullptr || source == nullptr)
        return KORVO_INVALID_ARGUMENT;
    auto* const state = stateAt<ReplicaState>(memory);
    if (state == nullptr)
        return KORVO_BAD_STATE;

    Replica::Token planned;
    // `planned` stays empty unless the batch is accepted, so a failure, busy included, hands back
    // an empty token. While a plan is open, don't pass the variable that holds its only token.
    const korvo_status status = tell(state->replica.prepare(valueAt<HostId>(source), batch, planned, work), mask);
    *token = {planned.owner, planned.id};
    return status;
}

} // namespace
} // namespace korvo::core

using namespace korvo;
using namespace korvo::core;

korvo_status korvo_replica_init(void* memory, size_t length)
{
    if (memory == nullptr || length < stateSize::replica ||
        reinterpret_cast<std::uintptr_t>(memory) % alignof(ReplicaState) != 0)
        return KORVO_INVALID_ARGUMENT;
    // Taken before the memory is touched, so a failure here leaves the caller's bytes as they
    // were.
    const auto instance = instances.take();
    if (!instance)
        return channelStatuses(instance.error());
    std::memset(memory, 0, stateSize::replica);
    new (memory) ReplicaState{{ReplicaState::tag, memory}, Replica(*instance)};
    return KORVO_SUCCESS;
}

void korvo_replica_deinit(void* memory)
{
    // Does nothing to memory that holds no live state, so a second call has no effect. Zeroing
    // wipes the header, after which other calls answer `KORVO_BAD_STATE`.
    if (stateAt<ReplicaState>(memory) != nullptr)
        std::memset(memory, 0, stateSize::replica);
}

korvo_status korvo_replica_bind(void* memory, const korvo_target* target, uint64_t cursor)
{
    if (memory == nullptr || target == nullptr)
        return KORVO_INVALID_ARGUMENT;
    return withReplica(memory, [&](Replica& replica) { return replica.bind(importTarget(*target), cursor); });
}

korvo_status korvo_replica_unbind(void* memory, const korvo_target* target)
{
    if (memory == nullptr || target == nullptr)
        return KORVO_INVALID_ARGUMENT;
    return withReplica(memory, [&](Replica& replica) { return replica.unbind(importTarget(*target)); });
}

korvo_status korvo_replica_prepare(void* state, const uint8_t* source_host, const uint8_t* batch, size_t length,
                                   uint32_t* mask, korvo_plan_token* token)
{
    CursorTable::Work uncounted;
    return prepare(state, source_host, {batch, length}, mask, token, uncounted);
}

korvo_status korvo_replica_prepare_observed(void* state, const uint8_t* source_host, const uint8_t* batch,
                                            size_t length, uint32_t* mask, korvo_plan_token* token,
                                            korvo_replica_work* work)
{
    // `work` is written last, so an overlap with the mask, the token, the state or the inputs
    // would overwrite them.
    if (work == nullptr || !areSeparate({memoryOf(work)}, {stateMemory(state), {source_host, 16}, memoryOf(mask),
                                                           memoryOf(token), {batch, length}}))
        return KORVO_INVALID_ARGUMENT;
    // Refusals up to here leave mask, token and work untouched. From `prepare` on, work is written
    // even after an error, with zeros if no event was reached.
    if (length > maximumBatchSize)
        return KORVO_TOO_LARGE;
    CursorTable::Work counted;
    const korvo_status status = prepare(state, source_host, {batch, length}, mask, token, counted);
    *work = {counted.events, counted.comparisons};
    return status;
}

korvo_status korvo_replica_extend(void* memory, const uint8_t* source_host, const uint8_t* batch, size_t length,
                                  uint32_t* mask, korvo_plan_token* token, korvo_replica_work* work)
{
    // `work` is optional here; when null it becomes an empty range for the overlap check.
    const Memory workMemory = {work, work == nullptr ? 0 : sizeof *work};
    if (mask == nullptr || token == nullptr || memory == nullptr || source_host == nullptr ||
        !areSeparate({memoryOf(mask), memoryOf(token), workMemory}))
        return KORVO_INVALID_ARGUMENT;
    *mask = 0;
    auto* const state = stateAt<ReplicaState>(memory);
    if (state == nullptr)
        return KORVO_BAD_STATE;

    // A local copy, whose id changes only on success. Writing it back after a refused batch
    // therefore keeps the caller's token valid for the open plan.
    Replica::Token extended = tokenAt(token);
    CursorTable::Work counted;
    const auto applied = state->replica.extend(valueAt<HostId>(source_host), {batch, length}, extended, counted);
    if (work != nullptr)
        *work = {counted.events, counted.comparisons};
    token->id = extended.id;
    return tell(applied, mask);
}

korvo_status korvo_replica_cursor(void* memory, const korvo_target* target, const korvo_plan_token* token,
                                  uint64_t* cursor)
{
    if (memory == nullptr || target == nullptr || cursor == nullptr)
        return KORVO_INVALID_ARGUMENT;
    auto* const state = stateAt<ReplicaState>(memory);
    if (state == nullptr)
        return KORVO_BAD_STATE;
    const Replica& replica = state->replica;
    // Without a token this answers from the committed cursors, even while a plan is open; with
    // one, from the plan it names.
    return tell(token == nullptr ? replica.cursor(importTarget(*target))
                                 : replica.plannedCursor(importTarget(*target), tokenAt(token)), cursor);
}

korvo_status korvo_replica_commit(void* memory, const korvo_plan_token* token)
{
    if (memory == nullptr)
        return KORVO_INVALID_ARGUMENT;
    // No token is treated like a stale one, not like a bad argument.
    if (token == nullptr)
        return KORVO_BAD_STATE;
    return withReplica(memory, [&](Replica& replica) { return replica.commit(tokenAt(token)); });
}

korvo_status korvo_replica_discard(void* memory, const korvo_plan_token* token)
{
    if (memory == nullptr)
        return KORVO_INVALID_ARGUMENT;
    if (token == nullptr)
        return KORVO_BAD_STATE;
    // The committed cursors stay as they were before the plan was opened, so its batches can be
    // prepared again.
    return withReplica(memory, [&](Replica& replica) { return replica.discard(tokenAt(token)); });
}
