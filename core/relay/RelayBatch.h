#pragma once

#include "base/Bytes.h"

#include <optional>

// How channel frames travel: over a direct connection each behind its length, through the relay in batches of such
// pairs.
namespace korvo::core {

inline constexpr std::size_t lengthPrefix = 4;
inline constexpr std::size_t maximumBatch = 1'048'576;
inline constexpr std::uint32_t maximumBatchFrames = 256;

// The length in front of a frame. `Malformed` when no frame is that long.
Result<std::size_t> directRecordLength(std::span<const Byte, lengthPrefix> prefix);

// A batch of one frame; batches can be put together. `Malformed` or `BufferTooSmall`.
Result<MutableBytes> encodeRelayBatch(Bytes frame, MutableBytes output);

// Frame number `index` inside the batch, none right behind the last. All frames are checked each time: `Malformed`,
// `BatchLimit` for too many, `InvalidArgument` for an index beyond the end.
Result<std::optional<Bytes>> relayBatchFrame(Bytes batch, std::uint32_t index);

} // namespace korvo::core
