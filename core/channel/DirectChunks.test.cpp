/*
 * Checks where envelopes are cut and how strictly they are put together. Envelopes filled with 'x'
 * are cut by the real encoder and fed to an assembler, either sound or with one thing changed. As
 * the payload has no zero bytes, whatever a wipe leaves behind shows up in the buffer.
 */
#include "core/channel/DirectChunks.h"

#include "core/korvo_core.h"

#include <gmock/gmock.h>

namespace korvo::core {
namespace {

ByteVector envelopeOf(std::size_t length)
{
    ByteVector envelope(length);
    encodeEnvelope({.payload = ByteVector(length - envelopeHeaderLength, 'x'), .kind = 3, .correlation = {{9}}},
                   envelope)
        .value();
    return envelope;
}

ByteVector chunkOf(Bytes envelope, std::uint16_t index)
{
    ByteVector chunk(chunkHeaderLength + chunkDataLength);
    chunk.resize(encodeDirectChunk(envelope, index, chunk).value().size());
    return chunk;
}

TEST(DirectChunks, CutAtFixedPlaces)
{
    // Length, number of chunks and size of the last one. 2,101,280 bytes are 16 full chunks of
    // 131,072 and 4,128 more.
    for (const auto& [length, count, last] : {std::tuple(32, 1, 32), {131'072, 1, 131'072}, {131'073, 2, 1},
                                              {2'101'280, 17, 4'128}}) {
        const ByteVector envelope = envelopeOf(static_cast<std::size_t>(length));
        EXPECT_EQ(directChunkCount(envelope).value(), count);
        const auto index = static_cast<std::uint16_t>(count - 1);
        EXPECT_EQ(directChunk(envelope, index).value().data.size(), static_cast<std::size_t>(last));
        EXPECT_EQ(directChunk(envelope, index + 1).error(), Error::Malformed);
    }
    // Starts at a value other than zero, so that the reset on failure can be seen.
    std::uint16_t count = 9;
    EXPECT_EQ(korvo_direct_chunk_count(ByteVector(31).data(), 31, &count), KORVO_TOO_SHORT);
    EXPECT_EQ(count, 0);
    EXPECT_EQ(korvo_direct_chunk_count(nullptr, 0, nullptr), KORVO_INVALID_ARGUMENT);
    EXPECT_EQ(korvo_direct_chunk_count(nullptr, 1, &count), KORVO_INVALID_ARGUMENT);
}

TEST(ChunkAssembler, WipesWhatItHadWhenAChunkDoesNotFit)
{
    const ByteVector envelope = envelopeOf(300'000);
    const auto changed = [](ByteVector chunk, std::size_t offset) {
        chunk[offset] ^= 1;
        return chunk;
    };
    const auto resized = [](ByteVector chunk, std::size_t size) {
        chunk.resize(size);
        return chunk;
    };
    const ByteVector next = chunkOf(envelope, 1);
    // In order: a repeated index, a skipped one, a changed kind, correlation and count, a middle
    // chunk one byte short and one byte long, a header without data, and nothing at all.
    for (const ByteVector& chunk :
         {chunkOf(envelope, 0), chunkOf(envelope, 2), changed(next, 0), changed(next, 5), changed(next, 20),
          resized(next, next.size() - 1), resized(next, next.size() + 1), resized(next, 21), ByteVector()}) {
        ByteVector buffer(300'000);
        ChunkAssembler assembler(buffer);
        EXPECT_EQ(assembler.push(chunkOf(envelope, 0)).value(), std::nullopt);
        EXPECT_EQ(assembler.push(chunk).error(), Error::Malformed);
        EXPECT_EQ(std::ranges::count(buffer, 0), 300'000);
        // Even the chunk that would have fitted is refused until a reset.
        EXPECT_EQ(assembler.push(next).error(), Error::Closed);
        assembler.reset();
        EXPECT_TRUE(assembler.push(chunkOf(envelope, 0)));
    }
}

TEST(ChunkAssembler, JudgesTheEnvelopeByItsFirstChunk)
{
    // The view returned on success points into a buffer that is gone by then, so callers may look
    // only at its size or at the error.
    const auto push = [](ByteVector chunk, std::size_t capacity) {
        ByteVector buffer(capacity);
        return ChunkAssembler(buffer).push(chunk);
    };
    const ByteVector chunk = chunkOf(envelopeOf(32), 0);
    EXPECT_EQ(chunk.size(), 53u);
    EXPECT_EQ(push(chunk, 32).value()->size(), 32u);
    EXPECT_EQ(push(ByteVector(chunk.begin(), chunk.end() - 1), 32).error(), Error::BufferTooSmall);
    EXPECT_EQ(push(chunkOf(envelopeOf(33), 0), 32).error(), Error::BufferTooSmall);
    ByteVector unlike = chunk;
    unlike[chunkHeaderLength + 5] = 1;
    EXPECT_EQ(push(unlike, 32).error(), Error::Malformed);
    // The enormous length runs into the envelope's own limit before it is compared with the
    // buffer, hence not `BufferTooSmall`.
    ByteVector huge = chunk;
    std::fill_n(huge.begin() + chunkHeaderLength + 8, 4, Byte{0xFF});
    EXPECT_EQ(push(huge, 32).error(), Error::BatchLimit);
}

} // namespace
} // namespace korvo::core
