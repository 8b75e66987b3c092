#pragma once

#include "core/records/projection/Projection.h"

// A whole projection as one record that checks itself, so that only later events have to be fed again.
namespace korvo::core {

std::size_t checkpointSize(const Projection& projection);

// `BufferTooSmall` unless there is room for its size.
Outcome writeCheckpoint(const Projection& projection, MutableBytes into);

// The projection as it was. `InvalidCheckpoint`, `UnsupportedVersion`, `WrongTarget`, `CheckpointAhead` when it holds
// events after `accepted`. Throws std::bad_alloc when there is no memory.
Result<Projection> readCheckpoint(Bytes checkpoint, const SessionTarget& target, std::uint64_t accepted,
                                  std::size_t itemLimit, std::pmr::memory_resource& memory);

} // namespace korvo::core
