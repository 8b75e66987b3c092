/*
 * Cuts an envelope into numbered chunks and puts them together again. Both ways use `chunkHeader`:
 * the assembler works out the header that a chunk ought to have and compares. `push` guards the
 * stage and cleans up after a failure, while `append` does the checking and copying. The finished
 * envelope is a view of the lent buffer, so it lasts only until `reset`.
 */
#include "core/channel/DirectChunks.h"

#include "base/Secret.h"
#include "core/CallFrame.h"

#include <algorithm>

namespace korvo::core {
namespace {

std::uint16_t chunksOf(std::size_t envelopeLength)
{
    // Rounds up: 131,073 bytes give 262,144 / 131,072 = 2 chunks.
    return static_cast<std::uint16_t>((envelopeLength + chunkDataLength - 1) / chunkDataLength);
}

// The same kind and correlation stand in the envelope's own header.
std::array<Byte, chunkHeaderLength> chunkHeader(Bytes envelope, std::uint16_t index, std::uint16_t count)
{
    std::array<Byte, chunkHeaderLength> header;
    ByteWriter writer(header);
    writer.bytes(envelope.subspan(7, 1));
    writer.bytes(envelope.subspan(16, 16));
    writer.bigEndian(index);
    writer.bigEndian(count);
    return header;
}

} // namespace

Result<std::uint16_t> directChunkCount(Bytes envelope)
{
    TRY(decodeEnvelopeFrame(envelope));
    return chunksOf(envelope.size());
}

Result<DirectChunk> directChunk(Bytes envelope, std::uint16_t index)
{
    const std::uint16_t count = TRY(directChunkCount(envelope));
    if (index >= count)
        return Error::Malformed;
    // As `index` is below the count, at least one byte is left. An envelope of 300,000 bytes gives
    // chunks of 131,072, 131,072 and 37,856.
    const Bytes rest = envelope.subspan(index * chunkDataLength);
    return DirectChunk{chunkHeader(envelope, index, count), rest.first(std::min(rest.size(), chunkDataLength))};
}

Result<MutableBytes> encodeDirectChunk(Bytes envelope, std::uint16_t index, MutableBytes output)
{
    const DirectChunk chunk = TRY(directChunk(envelope, index));
    ByteWriter writer(output);
    writer.bytes(chunk.header);
    writer.bytes(chunk.data);
    return writer.finish();
}

Result<std::optional<Bytes>> ChunkAssembler::push(Bytes chunk)
{
    if (stage_ != Stage::Collecting)
        return Error::Closed;
    const auto envelope = append(chunk);
    if (!envelope) {
        // `reset` goes back to collecting, so the failed stage has to be set after it.
        reset();
        stage_ = Stage::Failed;
    }
    return envelope;
}

Result<std::optional<Bytes>> ChunkAssembler::append(Bytes chunk)
{
    if (chunk.size() <= chunkHeaderLength || chunk.size() > chunkHeaderLength + chunkDataLength ||
        loadBigEndian<std::uint16_t>(chunk.data() + 17) != nextIndex_)
        return Error::Malformed;
    const Bytes data = chunk.subspan(chunkHeaderLength);
    if (nextIndex_ == 0) {
        // The first chunk has to reveal the length of the whole envelope, which fixes the number
        // of chunks and is held against the buffer before anything is copied.
        expected_ = TRY(envelopeLength(data));
        if (expected_ > buffer_.size())
            return Error::BufferTooSmall;
    }
    // Later chunks are measured against the envelope header that the first one left in the buffer.
    // Every chunk but the last must be full and the last must bring exactly the remainder, so the
    // copy below stays within `expected_`.
    const auto header = chunkHeader(nextIndex_ == 0 ? data : buffer_, nextIndex_, chunksOf(expected_));
    if (!std::ranges::equal(header, chunk.first(chunkHeaderLength)) ||
        data.size() != std::min(expected_ - received_, chunkDataLength))
        return Error::Malformed;

    std::ranges::copy(data, buffer_.subspan(received_).begin());
    received_ += data.size();
    ++nextIndex_;
    if (received_ < expected_)
        return std::nullopt;
    const Bytes envelope = buffer_.first(expected_);
    TRY(decodeEnvelopeFrame(envelope));
    stage_ = Stage::Complete;
    return envelope;
}

void ChunkAssembler::reset()
{
    // Wiping comes first, since the assignment sets `received_` back to zero.
    wipe(buffer_.first(received_));
    *this = ChunkAssembler(buffer_);
}

} // namespace korvo::core

using namespace korvo;
using namespace korvo::core;

korvo_status korvo_direct_chunk_count(const uint8_t* envelope, size_t length, uint16_t* count)
{
    if (count == nullptr)
        return KORVO_INVALID_ARGUMENT;
    *count = 0;
    if (!isSound({envelope, length}))
        return KORVO_INVALID_ARGUMENT;
    return tell(directChunkCount({envelope, length}), count);
}
