#pragma once

#include "core/records/stream/RecordStream.h"

namespace korvo::core {

// How far a session's history has been reduced, and what is carried over to the next page.
struct HistoryCursor {
    explicit HistoryCursor(std::pmr::memory_resource& memory) : stream(memory) {}

    static constexpr std::uint32_t mostLines = 64; // a message
    static constexpr std::uint64_t lastSequence = std::numeric_limits<std::int64_t>::max();

    RecordStream stream;
    std::uint64_t segmentAfter = 0; // what is stored goes back without a hole to here
};

// The cursor as the caller stores it, beside the items that belong to it.
std::size_t checkpointSize(const HistoryCursor& cursor);
Outcome writeCheckpoint(const SessionTarget& target, const HistoryCursor& cursor,
                        MutableBytes into); // `BufferTooSmall`

// Into a new cursor. `RecordLimit`, `InvalidCheckpoint`, `UnsupportedVersion`, `InvalidStoredItem`, `WrongTarget`.
// Throws std::bad_alloc when there is no memory.
Outcome readCheckpoint(Bytes checkpoint, const SessionTarget& target, HistoryCursor& into);

} // namespace korvo::core
