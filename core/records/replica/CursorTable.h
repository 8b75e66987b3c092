#pragma once

#include "core/records/EventBatch.h"

#include <array>

namespace korvo::core {

// How far up to 32 sessions have been followed: the last sequence of each that was taken over.
class CursorTable {
public:
    struct Slot {
        std::uint64_t cursor = 0;
        SessionTarget target;
        bool occupied = false;
    };

    // What a batch cost: events looked at, and bound sessions compared while looking up theirs.
    struct Work {
        std::uint64_t events = 0;
        std::uint64_t comparisons = 0;
    };

    // `AlreadyBound` when the session is there in any incarnation, `SessionLimit` when all places are taken.
    Outcome bind(const SessionTarget& target, std::uint64_t cursor);
    Outcome unbind(const SessionTarget& target); // `UnknownSession`
    Result<std::uint64_t> cursor(const SessionTarget& target) const;

    // Moves the cursors over the events of a batch from `source`. Bit i of the result says that event i was new; those
    // seen before are passed over. After an error the table is half moved: work on a copy.
    Result<std::uint32_t> apply(const HostId& source, std::span<const SessionEvent> events, Work& work);

private:
    const Slot* find(const SessionTarget& target) const;
    Slot* findSession(const SessionId& session, Work& work);

    std::array<Slot, 32> slots_{};
};

} // namespace korvo::core
