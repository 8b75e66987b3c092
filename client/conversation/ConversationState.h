#pragma once

#include "client/conversation/ConversationSnapshot.h"
#include "core/records/memory/LentMemory.h"
#include "core/records/projection/Projection.h"

namespace korvo {

struct ThreadCheckpoint;

// What one run of a session has come to, put together from its events. It knows no thread, file or time.
class ConversationState {
public:
    explicit ConversationState(const core::SessionTarget& target);
    ConversationState(const ConversationState&) = delete;

    const core::SessionTarget& target() const { return *projection_.target; }
    std::uint64_t cursor() const { return projection_.stream.cursor; } // the last event in it

    // Events of this run in rising order. Those that are in it are passed over. Where some are missing or can't be read
    // it goes on behind them: what it had stays, and snapshots are `truncated`.
    void take(std::span<const core::SessionEvent> events);

    // For one that is still empty: the next event begins a turn, so nothing that follows goes on with what came before.
    void beginWithTurn(std::uint64_t sequence);

    // The same object as long as nothing has changed.
    const ConversationSnapshotPointer& snapshot();

    Result<ThreadCheckpoint> checkpoint() const;

    // `saved` is how far the events are on disk: a checkpoint that holds more is refused. After an error nothing has
    // changed.
    Outcome restore(const ThreadCheckpoint& checkpoint, std::uint64_t saved);

    // Goes on showing what `shown` does: items that are the same become the same objects.
    void continueFrom(ConversationSnapshotPointer shown);

    static constexpr std::size_t itemLimit = 256;
    static constexpr std::size_t memoryLimit = 16 * 1024 * 1024;
    static constexpr std::size_t terminalLimit = 256 * 1024; // bytes

private:
    void goOnBehind(std::uint64_t sequence);
    Outcome feed(const core::SessionEvent& event);
    void addTerminal(Bytes output);
    void findSlashCommands(std::uint64_t after);

    core::LentMemory memory_;
    core::Projection projection_;
    std::string terminal_;
    bool terminalTruncated_ = false;
    bool terminalChanged_ = false;
    std::shared_ptr<const core::SlashCommands> slashCommands_;

    ConversationSnapshotPointer snapshot_;
    bool isCurrent_ = false;   // nothing has changed since the snapshot
    bool isContinued_ = false; // the projection is the one that the snapshot was taken of
};

} // namespace korvo
