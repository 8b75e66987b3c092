#pragma once

#include "core/records/history/HistoryCursor.h"
#include "core/records/history/HistorySink.h"

namespace korvo::core {

// One session's events made into items for the caller's database, in two steps: a page is prepared, and counts as
// reduced once the caller has stored its items and says so. Throws std::bad_alloc when there is no memory, and is then
// as before.
class History {
public:
    History(const SessionTarget& target, std::pmr::memory_resource& memory) : target_(target), committed_(memory) {}

    // Where a page was refused: the event, and the record line of its message.
    struct Stop {
        std::uint64_t sequence = 0;
        std::uint32_t line = 0;
    };

    // Events reduced before are passed over, and when all were, nothing is prepared. `StorageUnresolved` while a step
    // waits for its outcome; else `WrongTarget`, `InvalidEvent`, `SequenceGap`, or why a record is refused.
    Outcome prepare(std::span<const SessionEvent> events, HistorySink& sink, Stop& stop);

    // Goes on behind event number `after`: those up to it can't be had. `InvalidCheckpoint` unless it lies ahead.
    Outcome prepareGap(std::uint64_t after);

    // The prepared step was stored, or it wasn't. Without one, `NotPrepared`.
    Outcome resolve(bool stored);

    const SessionTarget& target() const { return target_; }
    HistoryCursor& committed() { return committed_; }
    const HistoryCursor* prepared() const { return prepared_.get(); }
    const Digest& planDigest() const { return planDigest_; } // of the prepared step, zeros without one

private:
    struct Release {
        void operator()(HistoryCursor* cursor) const
        {
            std::pmr::polymorphic_allocator<>(&cursor->stream.memory()).delete_object(cursor);
        }
    };
    using OwnedCursor = std::unique_ptr<HistoryCursor, Release>;

    template <class... Argument>
    OwnedCursor makeCursor(Argument&... argument)
    {
        return OwnedCursor(
            std::pmr::polymorphic_allocator<>(&committed_.stream.memory()).new_object<HistoryCursor>(argument...));
    }

    SessionTarget target_;
    HistoryCursor committed_;
    OwnedCursor prepared_;
    Digest planDigest_{};
};

} // namespace korvo::core
