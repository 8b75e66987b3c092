/*
 * Offers a projection to callers of the C interface, inside memory that the caller provides. Init
 * checks the memory and the config and builds a ProjectionState there; each later call gets it
 * back through enterState, checks its arguments and then works on the one projection inside. Work
 * that changes the projection, visits it or writes it out runs under whileBusy, and errors are
 * turned into status codes by one table. Reset and restore also forget what was last shown, so the
 * next visit hands over everything. Init has to come first, and deinit wipes the state.
 */
#include "core/StateSizes.h"
#include "core/records/EventExport.h"
#include "core/records/InstanceNumbers.h"
#include "core/records/StateCall.h"
#include "core/records/memory/LentMemory.h"
#include "core/records/projection/ProjectionCheckpoint.h"
#include "core/records/projection/ProjectionVisit.h"

namespace korvo::core {
namespace {

using Config = korvo_projection_config;
// These checks pin the layout that C callers are compiled against, so a moved or resized field
// stops the build and does not misread their memory.
static_assert(sizeof(Config) == 40 && offsetof(Config, context) == 0 && offsetof(Config, allocate) == 8);
static_assert(offsetof(Config, release) == 16 && offsetof(Config, memory_limit) == 24 &&
              offsetof(Config, item_limit) == 32);

using Info = korvo_projection_info_record;
// The last field ends at 92, and the alignment of 8 rounds the size up to 96.
static_assert(sizeof(Info) == 96);
static_assert(offsetof(Info, target) == 0);
static_assert(offsetof(Info, cursor) == 48);
static_assert(offsetof(Info, items) == 56);
static_assert(offsetof(Info, memory_used) == 64);
static_assert(offsetof(Info, memory_peak) == 72);
static_assert(offsetof(Info, bound) == 80);
static_assert(offsetof(Info, truncated) == 84);
static_assert(offsetof(Info, partial) == 88);

// Has to match the 512 places of ShownView::entries and of the arrays in ShownTurns, which are
// indexed by an item's place without a check.
constexpr std::size_t maximumItems = 512;

struct ProjectionState {
    static constexpr std::uint64_t tag = stateTag("korvoPJ1");

    ProjectionState(void* self, const Config& config, std::uint64_t instance)
        : header{tag, self}, memory({config.context, config.allocate, config.release}, config.memory_limit,
                                    {self, stateSize::projection}),
          itemLimit(config.item_limit), instance(instance), projection(memory)
    {
    }

    StateHeader header;
    // Stands before `projection`, which allocates from it: members are built in this order and
    // destroyed in reverse, so the memory outlives its user.
    LentMemory memory;
    std::size_t itemLimit;
    // Goes into each revision as its lifetime, so that a base which came from another state is not
    // taken for one of this state.
    std::uint64_t instance;
    bool busy = false; // a callback that calls back in is refused
    Projection projection;
    ShownView shown;
};
// The caller sets aside stateSize::projection bytes without knowing this type, so the state may
// grow only up to that size.
static_assert(sizeof(ProjectionState) <= stateSize::projection && alignof(ProjectionState) == 8);

constexpr auto rules = std::to_array<StatusRule>({
    {Error::BufferTooSmall, KORVO_TOO_SHORT},
    {Error::UnboundTarget, KORVO_BAD_STATE},
    {Error::RevisionExhausted, KORVO_BAD_STATE},
    {Error::OutOfMemory, KORVO_TOO_LARGE},
    {Error::RecordLimit, KORVO_TOO_LARGE},
    {Error::WrongTarget, KORVO_WRONG_TARGET},
    {Error::SequenceGap, KORVO_SEQUENCE_GAP},
    {Error::CheckpointAhead, KORVO_CONTEXT_CHANGED},
    {Error::HistoryNeeded, KORVO_HISTORY_NEEDED},
    {Error::UnsupportedVersion, KORVO_INCOMPATIBLE},
});
// An error without a rule, such as InvalidCheckpoint, comes out as KORVO_MALFORMED.
constexpr StatusMap statuses{rules, KORVO_MALFORMED};

constinit InstanceNumbers instances;

Memory stateMemory(const void* state)
{
    return {state, stateSize::projection};
}

} // namespace
} // namespace korvo::core

using namespace korvo;
using namespace korvo::core;

korvo_status korvo_projection_init(void* memory, size_t length, const korvo_projection_config* config)
{
    // Nothing is written before this has passed, as the memory may be missing, too short or not
    // aligned for the state.
    if (memory == nullptr || length < stateSize::projection ||
        reinterpret_cast<std::uintptr_t>(memory) % alignof(ProjectionState) != 0)
        return KORVO_INVALID_ARGUMENT;
    // Clears the tag of an earlier state first, so that memory on which init fails further down
    // does not still look like a state in use.
    std::memset(memory, 0, sizeof(StateHeader));
    // The separation check comes before config is read. Both ends of the ranges are allowed: 4096
    // to 67108864 bytes, and 1 to 512 items.
    if (!areSeparate({stateMemory(memory)}, {memoryOf(config)}) || config->memory_limit < 4096 ||
        config->memory_limit > 67'108'864 || config->item_limit < 1 || config->item_limit > maximumItems ||
        config->allocate == nullptr || config->release == nullptr)
        return KORVO_INVALID_ARGUMENT;
    const auto instance = instances.take();
    if (!instance)
        return statuses(instance.error());
    new (memory) ProjectionState(memory, *config, *instance);
    return KORVO_SUCCESS;
}

void korvo_projection_deinit(void* memory)
{
    ProjectionState* state = nullptr;
    if (enterState(memory, state) != KORVO_SUCCESS)
        return;
    // Destroying the projection may call the caller's release, and a call back into this state
    // from there must find it busy.
    state->busy = true;
    std::destroy_at(state);
    // Wipes the tag together with the contents, so the memory has to go through init again before
    // it can be used.
    std::memset(memory, 0, stateSize::projection);
}

korvo_status korvo_projection_reset(void* memory, const korvo_target* target, uint64_t after)
{
    ProjectionState* state = nullptr;
    if (const korvo_status status = enterState(memory, state); status != KORVO_SUCCESS)
        return status;
    // Memory that is written to stands in the first list, memory that is only read in the second.
    // The other calls here keep to the same order.
    if (!areSeparate({stateMemory(memory)}, {memoryOf(target)}))
        return KORVO_INVALID_ARGUMENT;
    return statusOf(whileBusy(*state, [&]() -> Outcome {
        state->projection.reset(importTarget(*target), after);
        // Makes the next visit a full one. shown.revision is kept and goes on counting, so a
        // revision handed out before the reset cannot come up again for a later view.
        state->shown.count.reset();
        return {};
    }), statuses);
}

korvo_status korvo_projection_feed(void* memory, const korvo_event* event)
{
    ProjectionState* state = nullptr;
    if (const korvo_status status = enterState(memory, state); status != KORVO_SUCCESS)
        return status;
    // Two steps on purpose: the event itself has to pass before its data and length can be read
    // for the second check.
    if (!areSeparate({stateMemory(memory)}, {memoryOf(event)}) ||
        !areSeparate({stateMemory(memory)}, {{event->data, event->length}}) || event->kind < 1 ||
        event->kind > SessionEvent::recordData)
        return KORVO_INVALID_ARGUMENT;
    const Outcome outcome =
        whileBusy(*state, [&] { return state->projection.feed(importEvent(*event), state->itemLimit); });
    return statusOf(outcome, statuses);
}

korvo_status korvo_projection_info(void* memory, korvo_projection_info_record* info)
{
    ProjectionState* state = nullptr;
    if (const korvo_status status = enterState(memory, state); status != KORVO_SUCCESS)
        return status;
    if (!areSeparate({stateMemory(memory), memoryOf(info)}))
        return KORVO_INVALID_ARGUMENT;
    const Projection& projection = state->projection;
    *info = {
        .target = exportTarget(projection.target.value_or(SessionTarget())),
        .cursor = projection.stream.cursor,
        .items = projection.items.size(),
        .memory_used = state->memory.used(),
        .memory_peak = state->memory.peak(),
        .bound = projection.target.has_value(),
        .truncated = projection.truncated,
        .partial = !projection.stream.partial.empty(),
    };
    return KORVO_SUCCESS;
}

korvo_status korvo_projection_visit_changes(void* memory, korvo_projection_revision base,
                                            const korvo_projection_visitor* visitor, korvo_projection_reuse reused,
                                            korvo_projection_changes* changes)
{
    ProjectionState* state = nullptr;
    if (const korvo_status status = enterState(memory, state); status != KORVO_SUCCESS)
        return status;
    if (reused == nullptr || !areSeparate({stateMemory(memory), memoryOf(changes)}, {memoryOf(visitor)}) ||
        visitor->turn == nullptr || visitor->item == nullptr || visitor->text == nullptr)
        return KORVO_INVALID_ARGUMENT;
    if (!state->projection.target)
        return KORVO_BAD_STATE;
    // `changes` is filled in only after the last callback has returned, so the callbacks cannot
    // find the new revision there yet.
    return statusOf(whileBusy(*state, [&]() -> Outcome {
        *changes = visitChanges(state->projection, state->instance, state->shown, base, *visitor, reused);
        return {};
    }), statuses);
}

korvo_status korvo_projection_checkpoint(void* memory, uint8_t* output, size_t capacity, size_t* written)
{
    ProjectionState* state = nullptr;
    if (const korvo_status status = enterState(memory, state); status != KORVO_SUCCESS)
        return status;
    if (written == nullptr)
        return KORVO_INVALID_ARGUMENT;
    if (!state->projection.target)
        return KORVO_BAD_STATE;
    *written = checkpointSize(state->projection);
    // The size is told even when the room is too small, so a caller can ask with a capacity of 0,
    // get KORVO_TOO_SHORT and come back with enough. `output` is not looked at before that, and
    // may be null then.
    if (capacity < *written)
        return KORVO_TOO_SHORT;
    if (!areSeparate({stateMemory(memory), memoryOf(written), {output, capacity}}))
        return KORVO_INVALID_ARGUMENT;
    const Outcome outcome = whileBusy(*state, [&] { return writeCheckpoint(state->projection, {output, capacity}); });
    return statusOf(outcome, statuses);
}

korvo_status korvo_projection_restore(void* memory, const korvo_target* target, uint64_t accepted,
                                      const uint8_t* checkpoint, size_t length)
{
    ProjectionState* state = nullptr;
    if (const korvo_status status = enterState(memory, state); status != KORVO_SUCCESS)
        return status;
    if (!areSeparate({stateMemory(memory)}, {memoryOf(target), {checkpoint, length}}))
        return KORVO_INVALID_ARGUMENT;
    return statusOf(whileBusy(*state, [&]() -> Outcome {
        // The new projection is built in full beside the old one, which stays as it was if reading
        // fails. Both use the same memory, so the limit has to hold the two at once.
        state->projection = TRY(readCheckpoint({checkpoint, length}, importTarget(*target), accepted, state->itemLimit,
                                               state->memory));
        // The view last shown belongs to the projection just replaced, and its places mean nothing
        // for the new one.
        state->shown.count.reset();
        return {};
    }), statuses);
}
