#pragma once

#include "client/conversation/ConversationState.h"
#include "client/observe/Task.h"

namespace korvo {

class SavedConversations;

// One run of a session as the app shows it: opened from what this computer has saved, kept up to date with what comes,
// and handed to the window. It belongs to the client's thread.
class Conversation {
public:
    // Is called on the window's thread with the newest snapshot: at most once in 16 ms, and never while it still has
    // the one before to do.
    using Show = std::function<void(ConversationSnapshotPointer)>;

    Conversation(const core::SessionTarget& target, SavedConversations& saved, Loop& window, Show show);

    const core::SessionTarget& target() const { return state_.target(); }
    std::uint64_t cursor() const { return state_.cursor(); }

    // Ends when all that is saved is in. When that takes a while its end is shown at once, and everything later.
    Task<> open();

    // Takes in what is saved up to this event, if somebody else has saved more.
    Task<> catchUp(std::uint64_t through);

    // Events that came from the host, in rising order. Known ones are passed over.
    void take(std::span<const core::SessionEvent> events);

    // The events up to this one are on disk. Checkpoints never hold more.
    void wasSaved(std::uint64_t through) { savedThrough_ = std::max(savedThrough_, through); }

    // So that the next opening has little to read. It also happens by itself when nothing has come for 2 s.
    Task<> saveCheckpoint();

private:
    void showSoon();
    Task<> showChanges();
    Task<> handOver(ConversationSnapshotPointer snapshot);
    Task<> saveCheckpointWhenQuiet();

    ConversationState state_;
    SavedConversations& saved_;
    Loop& window_;
    const std::shared_ptr<const Show> show_;

    std::uint64_t savedThrough_ = 0;
    std::uint64_t checkpointed_ = 0; // the last event of the newest checkpoint
    std::uint64_t shown_ = 0;        // counts the snapshots handed over
    bool isChanged_ = false;
    bool isShowing_ = false;
    bool isWaitingForQuiet_ = false;
    Tasks tasks_;
};

} // namespace korvo
