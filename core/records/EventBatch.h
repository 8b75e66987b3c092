#pragma once

#include "core/SessionTarget.h"

// The unit in which a host streams session events: a head of 4 bytes, then up to 32 records, packed.
namespace korvo::core {

struct SessionEvent {
    SessionTarget target;
    std::uint64_t sequence = 0; // counts from 1 within an incarnation
    MessageId message;
    std::uint32_t kind = 0; // 1 to 5
    Bytes data;             // stands in the batch

    static constexpr std::uint32_t recordData = 5;
};

constexpr std::size_t maximumBatchSize = 16384;
constexpr std::size_t maximumBatchEvents = 32;
constexpr std::size_t maximumEventData = 16300; // what such a batch has room for

// Fills the front of `into` and gives back that part. `Malformed`, `BatchLimit` for no event or more than 32,
// `BufferTooSmall` when `into` can't hold them; then `into` may be half filled.
Result<std::span<const SessionEvent>> readEventBatch(Bytes batch, std::span<SessionEvent> into);

} // namespace korvo::core
