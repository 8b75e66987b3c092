#pragma once

#include "core/records/EventBatch.h"

namespace korvo::core {

// The bytes that an event adds to a batch. A batch begins with four of its own.
constexpr std::size_t batchHeadSize = 4;
constexpr std::size_t sizeInBatch(const SessionEvent& event) { return 80 + event.data.size(); }

// What `readEventBatch` reads: the front of `into`. `Malformed` for the sequence 0, `BatchLimit` when the events are too
// large for one batch, `BufferTooSmall` when `into` is.
Result<MutableBytes> writeEventBatch(std::span<const SessionEvent> events, MutableBytes into);

} // namespace korvo::core
