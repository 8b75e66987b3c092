/*
 * Keeps a `ConversationState` in step with the saved events and those from the host, and passes
 * snapshots of it to the window. Whatever changes the state ends in `showSoon`, which starts
 * `showChanges` unless it is running already; many changes thus become one snapshot. `showChanges`
 * in turn starts the wait for a quiet moment in which a checkpoint is saved. `savedThrough_`
 * limits what a checkpoint may hold, so `wasSaved` has to follow the events given to `take`.
 */
#include "client/conversation/Conversation.h"

#include "client/conversation/SavedReader.h"
#include "client/log/Log.h"
#include "client/log/timing/Timing.h"
#include "client/store/SavedConversations.h"

namespace korvo {
namespace {

using namespace std::chrono_literals;

constexpr auto restBetweenSnapshots = 16ms;
constexpr auto quietBeforeCheckpoint = 2s;
constexpr std::uint64_t eventsBetweenCheckpoints = 256;

// Some 30 ms at most: nobody needs a preview.
constexpr std::uint64_t eventsReadAtOnce = 512;

} // namespace

Conversation::Conversation(const core::SessionTarget& target, SavedConversations& saved, Loop& window, Show show)
    : state_(target), saved_(saved), window_(window), show_(std::make_shared<const Show>(std::move(show)))
{
}

Task<> Conversation::open()
{
    const Result<SavedThread> thread = co_await outcome(saved_.thread(target()));
    if (!thread)
        logs::storage.failure("Read saved conversation checkpoint", thread.error());
    // When the checkpoint can't be read, the cursor alone is enough: the state stays empty and all
    // saved events are read.
    savedThrough_ = thread ? thread->cursor : co_await saved_.cursor(target());

    if (thread && thread->checkpoint) {
        // A refused checkpoint is also deleted, or the next opening would stumble over it again.
        // The events are still there to read instead.
        if (const Outcome restored = state_.restore(*thread->checkpoint, savedThrough_); !restored) {
            logs::storage.failure("Restore saved conversation checkpoint", restored.error());
            if (const Outcome forgotten = co_await outcome(saved_.forgetThread(target())); !forgotten)
                logs::storage.failure("Discard refused conversation checkpoint", forgotten.error());
        }
        checkpointed_ = cursor();
    }
    // With 600 events and no checkpoint a preview comes first. With a checkpoint at 600 and 604
    // events saved, 4 are left and are read at once.
    if (savedThrough_ - cursor() > eventsReadAtOnce) {
        ConversationSnapshotPointer preview = co_await readPreview(target(), saved_);
        // Must come before the preview is moved away. The whole snapshot then takes over the
        // preview's items as the same objects.
        state_.continueFrom(preview);
        co_await handOver(std::move(preview));
    }
    co_await timing::timed(timing::Stage::feedSaved, readSaved(state_, saved_, savedThrough_));
    showSoon();
}

Task<> Conversation::catchUp(std::uint64_t through)
{
    if (cursor() >= through)
        co_return;
    co_await readSaved(state_, saved_, through);
    // These events were read from disk, so a checkpoint may hold them.
    wasSaved(through);
    showSoon();
}

void Conversation::take(std::span<const core::SessionEvent> events)
{
    state_.take(events);
    showSoon();
}

void Conversation::showSoon()
{
    isChanged_ = true;
    if (!isShowing_)
        tasks_.start(showChanges());
}

Task<> Conversation::showChanges()
{
    isShowing_ = true;
    // The flag is cleared before the snapshot is taken. A change during the waits below sets it
    // again and gets another round; cleared afterwards, it would be lost.
    while (std::exchange(isChanged_, false)) {
        const ConversationSnapshotPointer snapshot = state_.snapshot();
        ++shown_;
        if (cursor() >= checkpointed_ + eventsBetweenCheckpoints && !isWaitingForQuiet_)
            tasks_.start(saveCheckpointWhenQuiet());
        co_await handOver(snapshot);
        co_await pause(restBetweenSnapshots);
    }
    isShowing_ = false;
}

Task<> Conversation::handOver(ConversationSnapshotPointer snapshot)
{
    // The lambda shares ownership of `show_`, so the function lives as long as a call is under
    // way.
    return on(window_, [show = show_, snapshot = std::move(snapshot)]() -> Task<> {
        (*show)(snapshot);
        co_return;
    });
}

Task<> Conversation::saveCheckpointWhenQuiet()
{
    isWaitingForQuiet_ = true;
    // Ends after 2 s without a new snapshot. If `shown_` is 5 at first and 8 after the pause, it
    // waits again. It is at least 1 here, as `showChanges` counts before it starts this.
    for (std::uint64_t before = 0; before != shown_;) {
        before = shown_;
        co_await pause(quietBeforeCheckpoint);
    }
    isWaitingForQuiet_ = false;
    co_await saveCheckpoint();
}

Task<> Conversation::saveCheckpoint()
{
    // Noted before the save, during which the cursor may go on.
    const std::uint64_t through = cursor();
    // With the cursor at 604 and only 600 events on disk nothing is written, and the checkpoint
    // before stays.
    if (through <= checkpointed_ || through > savedThrough_)
        co_return;
    Result<ThreadCheckpoint> checkpoint = state_.checkpoint();
    if (!checkpoint)
        co_return logs::storage.failure("Checkpoint saved conversation", checkpoint.error());
    const auto saved = co_await outcome(saved_.saveThread(target(), *std::move(checkpoint)));
    if (!saved)
        co_return logs::storage.failure("Save conversation checkpoint", saved.error());
    checkpointed_ = std::max(checkpointed_, through);
}

} // namespace korvo
