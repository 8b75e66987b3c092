#pragma once

#include "client/store/AppDatabase.h"
#include "client/store/SavedEvents.h"

// The conversations that this computer has saved: what was received of them, where the thread can go on without reading
// all of it again, and the latest record of each session.
namespace korvo {

// A thread as it stood at one event, to be restored without what came before.
struct ThreadCheckpoint {
    std::uint64_t cursor = 0;    // of the last event in it
    ByteVector projection;       // up to 64 MiB
    bool omittedHistory = false; // older items had been left out
    ByteVector terminal;         // up to 256 KiB

    friend bool operator==(const ThreadCheckpoint&, const ThreadCheckpoint&) = default;
};

struct SavedThread {
    std::optional<ThreadCheckpoint> checkpoint;
    std::uint64_t cursor = 0; // how far the session is saved
};

class SavedConversations {
public:
    explicit SavedConversations(AppDatabase& database) : database_(database) {}

    // Event batches as they were received. Once this answers they are on disk, each event once, and the answer is how
    // far the session is whole. Pages may come again, after a failure above all. `SequenceGap` when something is missing
    // in front of them.
    Task<std::uint64_t> save(core::SessionTarget target, std::vector<ByteVector> pages);

    Task<std::uint64_t> cursor(core::SessionTarget target);
    Task<EventPage> events(core::SessionTarget target, EventRange range);

    // The host has nothing before `floor` any more: the session goes on behind it, and the gap is remembered.
    // `InvalidArgument` for one that lies behind what is saved.
    Task<> skipTo(core::SessionTarget target, std::uint64_t floor);

    Task<SavedThread> thread(core::SessionTarget target);

    // `CheckpointAhead` when its events aren't saved, `CheckpointLimit` when it is too large. False when there is a later
    // one, which stays.
    Task<bool> saveThread(core::SessionTarget target, ThreadCheckpoint checkpoint);
    Task<> forgetThread(core::SessionTarget target);

    // What a host told last of its sessions, as it told it.
    struct SessionRecord {
        core::SessionTarget target;
        ByteVector record; // up to 64 KiB
    };
    Task<> saveRecords(std::vector<SessionRecord> records); // up to 128; those that didn't change aren't written
    Task<std::optional<ByteVector>> record(core::SessionTarget target);
    Task<std::vector<ByteVector>> newestRecords(HostId host); // of 128 sessions, the newest first
    Task<std::vector<ByteVector>> allRecords();               // in the order in which they came

private:
    AppDatabase& database_;
};

} // namespace korvo
