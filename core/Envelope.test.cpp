/*
 * Tests envelopes mainly through the exported functions, as a caller meets them. One test sends
 * payloads there and back, one hands over wrong kinds, pointers and sizes, and one damages a sound
 * envelope byte by byte. Numbers such as 32 and 2'101'249 are partly written out, so that a
 * changed constant shows up as a failure.
 */
#include "core/Envelope.h"

#include "core/korvo_core.h"

#include <gmock/gmock.h>

namespace korvo::core {
namespace {

korvo_status decode(Bytes bytes)
{
    // Starts at kind 0, which no sound envelope has, so any other kind afterwards shows that
    // decoding wrote to it.
    korvo_envelope envelope{};
    const korvo_status status = korvo_envelope_decode(bytes.data(), bytes.size(), &envelope);
    EXPECT_EQ(envelope.kind != 0, status == 0) << "only a sound envelope is handed over";
    return status;
}

TEST(Envelope, GoesThereAndBack)
{
    // The empty, a middle and the largest payload. 300 is 0x012c and fills two different bytes of
    // the length, so a wrong byte order would show.
    for (const std::size_t length : {std::size_t{0}, std::size_t{300}, maximumEnvelopePayload}) {
        const ByteVector body(length, 'b');
        const korvo_envelope envelope{.kind = 8, .correlation = {1, 2, 3}, .body = body.data(), .body_length = length};
        ByteVector bytes(length + 32);
        std::size_t written = 0;
        ASSERT_EQ(korvo_envelope_encode(&envelope, bytes.data(), bytes.size(), &written), 0u);
        EXPECT_EQ(written, length + 32);

        std::size_t total = 0;
        // Gets only the header, although the payload is there: that must be enough to tell the
        // total.
        EXPECT_EQ(korvo_envelope_size(bytes.data(), 32, &total), 0u);
        EXPECT_EQ(total, written);
        korvo_envelope decoded{};
        ASSERT_EQ(korvo_envelope_decode(bytes.data(), bytes.size(), &decoded), 0u);
        EXPECT_EQ(decoded.kind, 8u);
        EXPECT_EQ(std::to_array(decoded.correlation), std::to_array(envelope.correlation));
        // The same address, not just the same content: the body must not be a copy.
        EXPECT_EQ(decoded.body, bytes.data() + 32);
        EXPECT_TRUE(std::ranges::equal(Bytes(decoded.body, decoded.body_length), body));
    }
}

TEST(Envelope, IsNotWrittenFromOrIntoTheWrongPlaces)
{
    ByteVector bytes(maximumEnvelope + 1);
    std::size_t written = 9;
    const auto encode = [&](std::uint32_t kind, const Byte* body, std::size_t bodyLength, Byte* output,
                            std::size_t capacity) {
        // Set anew for each call, so that a 0 afterwards was written by that very call.
        written = 9;
        const korvo_envelope envelope{.kind = kind, .correlation = {}, .body = body, .body_length = bodyLength};
        return korvo_envelope_encode(&envelope, output, capacity, &written);
    };
    Byte* const start = bytes.data();
    EXPECT_EQ(encode(0, nullptr, 0, start, 32), KORVO_INVALID_ARGUMENT);
    EXPECT_EQ(written, 0u);
    EXPECT_EQ(encode(9, nullptr, 0, start, 32), KORVO_INVALID_ARGUMENT);
    // 257 is 0x101 and would be the valid kind 1 if it were cut to a byte before the check.
    EXPECT_EQ(encode(257, nullptr, 0, start, 32), KORVO_INVALID_ARGUMENT);
    EXPECT_EQ(encode(1, nullptr, 1, start, 33), KORVO_INVALID_ARGUMENT);
    EXPECT_EQ(encode(1, nullptr, 0, nullptr, 32), KORVO_INVALID_ARGUMENT);
    // The body begins at byte 99, the last of the output's 100.
    EXPECT_EQ(encode(1, start + 99, 10, start, 100), KORVO_INVALID_ARGUMENT) << "one byte in common";
    EXPECT_EQ(encode(1, start, 10, start + 50, SIZE_MAX), KORVO_INVALID_ARGUMENT)
        << "past the end of the address space";
    const ByteVector body(maximumEnvelopePayload + 1);
    // The output is too short as well, but the limit on the payload is checked first and decides
    // the status.
    EXPECT_EQ(encode(1, body.data(), body.size(), start, 32), KORVO_TOO_LARGE);
    // 32 + 10 = 42 bytes are needed, one more than there are.
    EXPECT_EQ(encode(1, body.data(), 10, start, 41), KORVO_TOO_SHORT);
    EXPECT_EQ(written, 0u);
    // The body begins right where the output ends. Ranges that only touch are allowed.
    EXPECT_EQ(encode(1, start + 100, 10, start, 100), 0u);
    EXPECT_EQ(korvo_envelope_encode(nullptr, start, 32, &written), KORVO_INVALID_ARGUMENT);
}

TEST(Envelope, IsRefusedForAnyByteOutOfPlace)
{
    ByteVector sound(42);
    encodeEnvelope({.payload = ByteVector(10), .kind = 1, .correlation = {}}, sound).value();
    EXPECT_EQ(decode(sound), 0u);
    // Bytes of the magic, the version and both reserved places. Flipping the bit of value 2 turns
    // version 1 into 3 and a reserved 0 into 2.
    for (const std::size_t offset : {0, 3, 4, 5, 6, 12, 13, 14, 15}) {
        ByteVector bytes = sound;
        bytes[offset] ^= 2;
        EXPECT_EQ(decode(bytes), KORVO_MALFORMED) << offset;
    }
    // The nearest values on either side of the valid kinds 1 to 8.
    for (const Byte kind : {0, 9}) {
        ByteVector bytes = sound;
        bytes[7] = kind;
        EXPECT_EQ(decode(bytes), KORVO_MALFORMED);
    }
    // 31 bytes aren't even a header, which is too short. 41 hold a whole header that announces 42,
    // which is malformed.
    EXPECT_EQ(decode(Bytes(sound).first(31)), KORVO_TOO_SHORT);
    EXPECT_EQ(decode(Bytes(sound).first(41)), KORVO_MALFORMED);
    sound.push_back(0);
    EXPECT_EQ(decode(sound), KORVO_MALFORMED);

    // One more than the largest payload. The limit is checked before the announced length is
    // compared with the real one, so the status is KORVO_TOO_LARGE and not KORVO_MALFORMED.
    storeBigEndian<std::uint32_t>(sound.data() + 8, 2'101'249);
    std::size_t total = 9;
    EXPECT_EQ(decode(sound), KORVO_TOO_LARGE);
    EXPECT_EQ(korvo_envelope_size(sound.data(), 32, &total), KORVO_TOO_LARGE);
    EXPECT_EQ(korvo_envelope_size(sound.data(), 31, &total), KORVO_TOO_SHORT);
    EXPECT_EQ(korvo_envelope_size(sound.data(), 32, nullptr), KORVO_INVALID_ARGUMENT);
    EXPECT_EQ(korvo_envelope_decode(nullptr, 1, nullptr), KORVO_INVALID_ARGUMENT);
}

} // namespace
} // namespace korvo::core
