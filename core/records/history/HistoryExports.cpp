/*
 * Lets a host keep one session's history state in a block of its own memory and drive it through C
 * calls. The init call builds the state in the block and writes its header last; later calls on
 * the block get the state back through `enterState` and stop at its error. A page of events or a
 * gap is first prepared, its checkpoint can then be copied out, and the resolve call settles it. C
 * structures become core types at this boundary, and core errors become statuses through one
 * table. The retention check stands apart and needs no state.
 */
#include "core/StateSizes.h"
#include "core/records/EventExport.h"
#include "core/records/StateCall.h"
#include "core/records/history/CallbackSink.h"
#include "core/records/history/History.h"
#include "core/records/history/RetentionCoverage.h"
#include "core/records/memory/LentMemory.h"

namespace korvo::core {
namespace {

using Config = korvo_history_config;
// Hosts lay these structures out themselves, so a field that moves must break the build here
// instead of being read from the wrong place.
static_assert(sizeof(Config) == 40 && offsetof(Config, version) == 0 && offsetof(Config, context) == 8);
static_assert(offsetof(Config, allocate) == 16 && offsetof(Config, release) == 24 &&
              offsetof(Config, memory_limit) == 32);

using Progress = korvo_history_progress;
// The target takes the first 48 bytes. The digest starts at 112, which leaves it at most 32 of the
// 144 bytes.
static_assert(sizeof(Progress) == 144);
static_assert(offsetof(Progress, target) == 0);
static_assert(offsetof(Progress, cursor) == 48);
static_assert(offsetof(Progress, prepared_cursor) == 56);
static_assert(offsetof(Progress, segment_after) == 64);
static_assert(offsetof(Progress, omitted_from) == 72);
static_assert(offsetof(Progress, omitted_through) == 80);
static_assert(offsetof(Progress, memory_used) == 88);
static_assert(offsetof(Progress, memory_peak) == 96);
static_assert(offsetof(Progress, prepared) == 104);
static_assert(offsetof(Progress, partial) == 108);
static_assert(offsetof(Progress, plan_digest) == 112);

using Report = korvo_history_report;
static_assert(sizeof(Report) == 24 && offsetof(Report, sequence) == 0 && offsetof(Report, line) == 8 &&
              offsetof(Report, reason) == 16);

static_assert(sizeof(korvo_retention_range) == 64 && offsetof(korvo_retention_range, after) == 48);
static_assert(offsetof(korvo_retention_range, through) == 56);
static_assert(sizeof(korvo_retention_source) == 16 && offsetof(korvo_retention_source, next) == 8);

// Lives inside the host's block. The members' order matters: init clears the header at the front
// before it builds the rest.
struct HistoryState {
    static constexpr std::uint64_t tag = stateTag("korvoHY1");

    HistoryState(void* self, const Config& config, const SessionTarget& target)
        : memory({config.context, config.allocate, config.release}, config.memory_limit, {self, stateSize::history}),
          history(target, memory)
    {
    }

    StateHeader header; // filled last, once everything else stands
    // Stands before `history` so that it is built first and destroyed last: the history still
    // gives memory back to it while it ends.
    LentMemory memory;
    bool busy = false; // a callback that calls back in is refused
    History history;
};
// Init checks the host's block against `stateSize::history` only, so a state that outgrew that
// number would be built past the block's end.
static_assert(sizeof(HistoryState) <= stateSize::history && alignof(HistoryState) == 8);

constexpr auto rules = std::to_array<StatusRule>({
    {Error::BufferTooSmall, KORVO_TOO_SHORT},
    {Error::SequenceGap, KORVO_SEQUENCE_GAP},
    {Error::OutOfMemory, KORVO_TOO_LARGE},
    {Error::RecordLimit, KORVO_TOO_LARGE},
    {Error::WrongTarget, KORVO_WRONG_TARGET},
    {Error::UnsupportedVersion, KORVO_INCOMPATIBLE},
    {Error::StorageFailed, KORVO_BAD_STATE},
    {Error::NotPrepared, KORVO_BAD_STATE},
    {Error::StorageUnresolved, KORVO_BAD_STATE},
});
// An error without a rule above, such as `InvalidStoredItem`, becomes `KORVO_MALFORMED`. Several
// errors share a status: `OutOfMemory` and `RecordLimit` both give `KORVO_TOO_LARGE`, and only the
// name in a report tells them apart.
constexpr StatusMap statuses{rules, KORVO_MALFORMED};

// The whole block and not just `sizeof(HistoryState)`, so that a caller's buffer may not lie in
// its unused rest either.
Memory stateMemory(const void* state)
{
    return {state, stateSize::history};
}

// The destructor needs the members intact to give their memory back, so the block is zeroed after
// it. That also wipes the header's tag.
void end(HistoryState* state)
{
    std::destroy_at(state);
    std::memset(static_cast<void*>(state), 0, stateSize::history);
}

// The events, when the caller may hand them over like this.
korvo_status importEvents(const korvo_event* events, size_t count, Memory state, Memory report,
                          std::span<SessionEvent> into)
{
    for (std::size_t i = 0; i < count; ++i) {
        const korvo_event& event = events[i];
        // Comes before the range check, so that an event with too much data is answered as too
        // large and not as an invalid argument.
        if (event.length > maximumEventData)
            return KORVO_TOO_LARGE;
        if (!areSeparate({state, report}, {{event.data, event.length}}) || event.kind < 1 ||
            event.kind > SessionEvent::recordData)
            return KORVO_INVALID_ARGUMENT;
        // The caller has already held `count` to `maximumBatchEvents`, the size of the array
        // behind `into`. A later event may still be refused, but nothing has reached the history
        // by then.
        into[i] = importEvent(event);
    }
    return KORVO_SUCCESS;
}

} // namespace
} // namespace korvo::core

using namespace korvo;
using namespace korvo::core;

korvo_status korvo_history_init(void* memory, size_t length, const korvo_history_config* config,
                                const korvo_target* target, const uint8_t* checkpoint, size_t checkpoint_length)
{
    // Size and alignment are settled before the first write into the block.
    if (memory == nullptr || length < stateSize::history ||
        reinterpret_cast<std::uintptr_t>(memory) % alignof(HistoryState) != 0)
        return KORVO_INVALID_ARGUMENT;
    // A block that is used again may still hold an old header. It goes before the other arguments
    // are looked at, so that a refused init leaves none behind.
    std::memset(memory, 0, sizeof(StateHeader));
    if (!areSeparate({stateMemory(memory)}, {memoryOf(config), memoryOf(target), {checkpoint, checkpoint_length}}) ||
        config->version != 1 || config->memory_limit < 4096 || config->memory_limit > 33'554'432 ||
        config->allocate == nullptr || config->release == nullptr)
        return KORVO_INVALID_ARGUMENT;

    auto* const state = new (memory) HistoryState(memory, *config, importTarget(*target));
    const korvo_status status = answer(statuses, [&]() -> Outcome {
        // Without a checkpoint the history starts from a new cursor, at sequence 0.
        if (checkpoint_length == 0)
            return {};
        return readCheckpoint({checkpoint, checkpoint_length}, state->history.target(), state->history.committed());
    });
    // A checkpoint that fails midway may leave the committed cursor partly filled, so the state is
    // taken down again. Only a complete one gets its tag and the block's address.
    if (status != KORVO_SUCCESS)
        end(state);
    else
        state->header = {HistoryState::tag, memory};
    return status;
}

void korvo_history_deinit(void* memory)
{
    HistoryState* state = nullptr;
    if (enterState(memory, state) != KORVO_SUCCESS)
        return;
    // Ending the history can call the host's release function, and a call back in from there must
    // find the state busy.
    state->busy = true;
    end(state);
}

korvo_status korvo_history_info(void* memory, korvo_history_progress* progress)
{
    HistoryState* state = nullptr;
    if (const korvo_status status = enterState(memory, state); status != KORVO_SUCCESS)
        return status;
    if (!areSeparate({stateMemory(memory), memoryOf(progress)}))
        return KORVO_INVALID_ARGUMENT;
    const HistoryCursor& committed = state->history.committed();
    const HistoryCursor* const prepared = state->history.prepared();
    // The newest stream: the prepared one if there is one. With 10 committed and 14 prepared,
    // `cursor` is 10 and `prepared_cursor` 14; with nothing prepared both are 10. `segment_after`
    // and `partial` stay with the committed cursor.
    const RecordStream& latest = prepared != nullptr ? prepared->stream : committed.stream;
    *progress = {
        .target = exportTarget(state->history.target()),
        .cursor = committed.stream.cursor,
        .prepared_cursor = latest.cursor,
        .segment_after = committed.segmentAfter,
        .omitted_from = latest.omittedFrom,
        .omitted_through = latest.omittedThrough,
        .memory_used = state->memory.used(),
        .memory_peak = state->memory.peak(),
        .prepared = prepared != nullptr,
        .partial = !committed.stream.partial.empty(),
    };
    // Has to follow the assignment above, which sets the digest to zeros because it doesn't name
    // it.
    std::ranges::copy(state->history.planDigest(), progress->plan_digest);
    return KORVO_SUCCESS;
}

// Hands a page to the history, which reads and stores items through the host's sink. The report is
// written once the history has run; a call refused before that leaves it as it was.
korvo_status korvo_history_prepare_reporting(void* memory, const korvo_event* events, size_t count,
                                             const korvo_history_sink* sink, korvo_history_report* report)
{
    HistoryState* state = nullptr;
    if (const korvo_status status = enterState(memory, state); status != KORVO_SUCCESS)
        return status;
    // The report is optional: a null one takes part in the range check with length 0.
    const Memory reportMemory{report, report == nullptr ? 0 : sizeof *report};
    // The count is checked first, which keeps the product below from overflowing and the page
    // array from being overrun.
    if (count < 1 || count > maximumBatchEvents ||
        !areSeparate({stateMemory(memory), reportMemory}, {{events, count * sizeof *events}, memoryOf(sink)}) ||
        sink->lookup == nullptr || sink->store == nullptr)
        return KORVO_INVALID_ARGUMENT;
    std::array<SessionEvent, maximumBatchEvents> page;
    if (const korvo_status status = importEvents(events, count, stateMemory(memory), reportMemory, page);
        status != KORVO_SUCCESS)
        return status;

    CallbackSink items(*sink, state->history.target(), state->memory);
    History::Stop stop;
    // The sink's callbacks run in here, so the state is marked busy for as long as it takes.
    const Outcome outcome =
        whileBusy(*state, [&] { return state->history.prepare(std::span(page).first(count), items, stop); });
    // Success clears the report, so its `reason` is then null.
    if (report != nullptr)
        *report = outcome ? korvo_history_report{}
                          : korvo_history_report{stop.sequence, stop.line, errorName(outcome.error()).data()};
    return statusOf(outcome, statuses);
}

korvo_status korvo_history_prepare_gap(void* memory, const korvo_target* target, uint64_t after)
{
    HistoryState* state = nullptr;
    if (const korvo_status status = enterState(memory, state); status != KORVO_SUCCESS)
        return status;
    if (!areSeparate({stateMemory(memory)}, {memoryOf(target)}))
        return KORVO_INVALID_ARGUMENT;
    // A gap carries no events that would show whose it is, so the target is compared here.
    if (importTarget(*target) != state->history.target())
        return KORVO_WRONG_TARGET;
    return statusOf(whileBusy(*state, [&] { return state->history.prepareGap(after); }), statuses);
}

korvo_status korvo_history_checkpoint(void* memory, uint32_t which, uint8_t* output, size_t capacity, size_t* written)
{
    enum : uint32_t { committed = 0, prepared = 1 };
    HistoryState* state = nullptr;
    if (const korvo_status status = enterState(memory, state); status != KORVO_SUCCESS)
        return status;
    if (which > prepared || !areSeparate({stateMemory(memory), memoryOf(written), {output, capacity}}))
        return KORVO_INVALID_ARGUMENT;
    *written = 0;
    const HistoryCursor* const cursor = which == committed ? &state->history.committed() : state->history.prepared();
    if (cursor == nullptr)
        return statuses(Error::NotPrepared);
    *written = checkpointSize(*cursor);
    // The needed size is already in `written`, so a host whose buffer was too short can read it
    // there and call again.
    return statusOf(writeCheckpoint(state->history.target(), *cursor, {output, capacity}), statuses);
}

korvo_status korvo_history_resolve(void* memory, uint32_t outcome)
{
    HistoryState* state = nullptr;
    if (const korvo_status status = enterState(memory, state); status != KORVO_SUCCESS)
        return status;
    if (outcome > KORVO_STORAGE_UNCERTAIN)
        return KORVO_INVALID_ARGUMENT;
    // Holds for all three outcomes: even an uncertain one needs a prepared step.
    if (state->history.prepared() == nullptr)
        return statuses(Error::NotPrepared);
    if (outcome == KORVO_STORAGE_UNCERTAIN) // the step stays, and refuses others, until the caller knows
        return KORVO_SUCCESS;
    return statusOf(state->history.resolve(outcome == KORVO_STORAGE_COMMITTED), statuses);
}

korvo_status korvo_retention_covers(const korvo_target* target, uint64_t after, uint64_t through,
                                    const korvo_retention_source* source, uint32_t* covered)
{
    if (!areSeparate({memoryOf(covered)}, {memoryOf(target), memoryOf(source)}) || source->next == nullptr)
        return KORVO_INVALID_ARGUMENT;
    // Turns the host's callback into a `RetentionSource`: 0 means that the range was filled in, 1
    // that there are no more, and any other answer fails the check with `KORVO_BAD_STATE`. The
    // range is zeroed anew for each call.
    const auto next = [source]() -> Result<std::optional<RetentionRange>> {
        constexpr std::uint32_t here = 0, noMore = 1;
        korvo_retention_range range{};
        const std::uint32_t answer = source->next(source->context, &range);
        if (answer == noMore)
            return std::nullopt;
        if (answer != here)
            return Error::StorageFailed;
        return RetentionRange{importTarget(range.target), range.after, range.through};
    };
    return tell(coversRetention(importTarget(*target), after, through, next), covered, statuses);
}
