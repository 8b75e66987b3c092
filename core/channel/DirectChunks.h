#pragma once

#include "core/Envelope.h"

#include <optional>

// An envelope can be longer than a record of the encrypted channel, so it crosses it in chunks of 131,072 bytes, each
// behind a header of 21: the envelope's kind and correlation, then the chunk's index and the number of chunks.
namespace korvo::core {

inline constexpr std::size_t chunkHeaderLength = 21;
inline constexpr std::size_t chunkDataLength = 131'072;

// One chunk. The data stays in the envelope.
struct DirectChunk {
    std::array<Byte, chunkHeaderLength> header;
    Bytes data;
};

// Errors as of decodeEnvelopeFrame, and `Malformed` for a chunk that the envelope doesn't have.
Result<std::uint16_t> directChunkCount(Bytes envelope);
Result<DirectChunk> directChunk(Bytes envelope, std::uint16_t index);
Result<MutableBytes> encodeDirectChunk(Bytes envelope, std::uint16_t index, MutableBytes output);

// Puts the chunks of one envelope together, in order, in a buffer that its owner lends.
class ChunkAssembler {
public:
    ChunkAssembler() = default;
    explicit ChunkAssembler(MutableBytes buffer) : buffer_(buffer) {}

    // The whole envelope once its last chunk is there. `Malformed`, `BatchLimit` or `BufferTooSmall` wipe what had come
    // and end the assembly; then, and while a whole envelope waits, every push is `Closed` until the next reset.
    Result<std::optional<Bytes>> push(Bytes chunk);

    // Wipes what was received.
    void reset();

    bool isComplete() const { return stage_ == Stage::Complete; }
    MutableBytes buffer() const { return buffer_; }

private:
    enum class Stage : std::uint8_t { Collecting, Complete, Failed };

    Result<std::optional<Bytes>> append(Bytes chunk);

    MutableBytes buffer_;
    std::size_t expected_ = 0;
    std::size_t received_ = 0;
    std::uint16_t nextIndex_ = 0;
    Stage stage_ = Stage::Collecting;
};

} // namespace korvo::core
