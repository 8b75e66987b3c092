/*
 * Turns a run's events into a projection and a tail of terminal output, and both into immutable
 * snapshots. `take` keeps the sequence: what it has is skipped, and a gap or an event that fails
 * moves the cursor on, at the price of the terminal text so far. Changes clear `isCurrent_`, and
 * the next `snapshot` call then builds a new one, reusing what it can of the last. A checkpoint
 * holds the projection and the raw terminal bytes; slash commands are found again from the items.
 */
#include "client/conversation/ConversationState.h"

#include "base/Text.h"
#include "client/log/Log.h"
#include "client/log/timing/Timing.h"
#include "client/store/SavedConversations.h"
#include "core/records/projection/ProjectionCheckpoint.h"

namespace korvo {
namespace {

using core::SessionEvent;

constexpr std::uint32_t terminalOutput = 1; // a kind of event

void* allocate(void*, std::size_t size, std::size_t alignment)
{
    return std::pmr::new_delete_resource()->allocate(size, alignment);
}

void release(void*, void* memory, std::size_t size, std::size_t alignment)
{
    std::pmr::new_delete_resource()->deallocate(memory, size, alignment);
}

// Whatever is no UTF-8 becomes the replacement character, a byte at a time.
std::string validText(std::string_view text)
{
    if (isUtf8(text))
        return std::string(text);
    std::string valid;
    while (!text.empty()) {
        // A length of 0 means that no code point begins here. One byte is then replaced and
        // passed, or the loop would not end: a lone C3 between "a" and "b" becomes one replacement
        // character between them.
        const std::size_t length = firstCodePoint(text).length;
        valid += length == 0 ? "\uFFFD" : text.substr(0, length);
        text.remove_prefix(std::max<std::size_t>(length, 1));
    }
    return valid;
}

// Work that may need more than the conversation's memory.
template <class Work>
auto withinMemory(Work&& work) -> decltype(work())
{
    try {
        return work();
    } catch (const std::bad_alloc&) {
        return Error::OutOfMemory;
    }
}

} // namespace

// The projection allocates from `memory_`, which is declared before it and so is built first and
// destroyed last.
ConversationState::ConversationState(const core::SessionTarget& target)
    : memory_({nullptr, allocate, release}, memoryLimit, core::memoryOf(this)), projection_(memory_)
{
    projection_.reset(target, 0);
}

void ConversationState::take(std::span<const SessionEvent> events)
{
    timing::Span span(timing::Stage::projectionApply);
    for (const SessionEvent& event : events) {
        assert(event.target == target());
        if (event.sequence <= cursor())
            continue;
        // With the cursor at 5, event 8 first moves it to 7, so that 8 is the next in order and
        // can be fed as usual.
        if (event.sequence != cursor() + 1)
            goOnBehind(event.sequence - 1);
        if (const Outcome fed = feed(event); !fed) {
            logs::conversation.failure("Read event", fed.error());
            goOnBehind(event.sequence);
        }
    }
    span.finish();
}

void ConversationState::goOnBehind(std::uint64_t sequence)
{
    projection_.goOnBehind(sequence);
    terminal_.clear(); // half an escape sequence would spoil what follows
    terminalTruncated_ = terminalChanged_ = true;
    isCurrent_ = false;
}

Outcome ConversationState::feed(const SessionEvent& event)
{
    // Terminal output goes through the projection too, because the cursor is kept there. If this
    // fails, neither the terminal nor the slash commands have been touched, and `take` goes on
    // behind the event.
    TRY(withinMemory([&] { return projection_.feed(event, itemLimit); }));
    isCurrent_ = false;
    if (event.kind == terminalOutput)
        addTerminal(event.data);
    else
        findSlashCommands(event.sequence - 1);
    return {};
}

void ConversationState::addTerminal(Bytes output)
{
    terminal_ += asText(output);
    terminalChanged_ = true;
    if (terminal_.size() <= terminalLimit)
        return;
    // The cut goes by bytes and may split a character. What is left of it at the front shows as
    // replacement characters in the snapshot.
    terminal_.erase(0, terminal_.size() - terminalLimit);
    terminalTruncated_ = true;
}

// The latest that an item changed after this event tells of. Records come in several events when they are long, but the
// item has the whole.
void ConversationState::findSlashCommands(std::uint64_t after)
{
    for (std::size_t place = 0; place < projection_.items.size(); ++place) {
        const core::Item& item = projection_.items.at(place);
        if (item.changedAt <= after || !item.value.detail.view().contains("\"korvoCommands\""))
            continue;
        auto commands = core::readSlashCommands(item.value.detail.view());
        if (!commands || !*commands)
            continue;
        slashCommands_ = std::make_shared<const core::SlashCommands>(**std::move(commands));
        // One less, so that an item further on that changed at the same event still wins. After a
        // find at 7, an item changed at 7 replaces it and one changed at 5 is skipped.
        after = item.changedAt - 1;
    }
}

void ConversationState::beginWithTurn(std::uint64_t sequence)
{
    // The target is copied first, since `target()` refers into the projection that is being reset.
    // The cursor goes just before `sequence`, so that event is no gap; `sequence` must be at least
    // 1.
    projection_.reset(core::SessionTarget(target()), sequence - 1);
    projection_.historyStart = 0;
    projection_.stream.midRecord = false;
}

const ConversationSnapshotPointer& ConversationState::snapshot()
{
    if (isCurrent_)
        return snapshot_;
    timing::Span span(timing::Stage::projectionSnapshot);
    // The last snapshot lends its items. After `restore` or `continueFrom` it wasn't taken of this
    // projection, and `isContinued_` says so.
    ConversationSnapshot next = takeSnapshot(projection_, snapshot_.get(), isContinued_);
    next.slashCommands = slashCommands_;
    next.terminalTruncated = terminalTruncated_;
    // Unchanged output shares the last string, which spares copying and checking up to 256 KiB.
    if (snapshot_ && !terminalChanged_)
        next.terminal = snapshot_->terminal;
    else if (!terminal_.empty())
        next.terminal = std::make_shared<const std::string>(validText(terminal_));
    snapshot_ = std::make_shared<const ConversationSnapshot>(std::move(next));
    terminalChanged_ = false;
    isCurrent_ = isContinued_ = true;
    span.finish();
    return snapshot_;
}

Result<ThreadCheckpoint> ConversationState::checkpoint() const
{
    // The terminal is saved as raw bytes, not as valid text, so that half a character at its end
    // can still be completed after a restore.
    ThreadCheckpoint checkpoint{.cursor = cursor(),
                                .projection = ByteVector(core::checkpointSize(projection_)),
                                .omittedHistory = terminalTruncated_,
                                .terminal = {asBytes(terminal_).begin(), asBytes(terminal_).end()}};
    TRY(core::writeCheckpoint(projection_, checkpoint.projection));
    return checkpoint;
}

Outcome ConversationState::restore(const ThreadCheckpoint& checkpoint, std::uint64_t saved)
{
    // Read into a projection of its own and moved in only after both checks, so that an error
    // leaves the state as it was. Until then both take their memory from `memory_`.
    core::Projection restored = TRY(withinMemory(
        [&] { return core::readCheckpoint(checkpoint.projection, target(), saved, itemLimit, memory_); }));
    if (restored.stream.cursor != checkpoint.cursor)
        return Error::InvalidCheckpoint;
    projection_ = std::move(restored);
    terminal_ = asText(checkpoint.terminal);
    terminalTruncated_ = checkpoint.omittedHistory;
    terminalChanged_ = true;
    slashCommands_ = nullptr;
    isCurrent_ = isContinued_ = false;
    // From 0, so that the items are searched whenever they changed; the checkpoint has no field
    // for the commands.
    findSlashCommands(0);
    return {};
}

void ConversationState::continueFrom(ConversationSnapshotPointer shown)
{
    snapshot_ = std::move(shown);
    // Otherwise the next snapshot would take over the terminal text of `shown` instead of the one
    // held here.
    terminalChanged_ = true;
    isCurrent_ = isContinued_ = false;
}

} // namespace korvo
