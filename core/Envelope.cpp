/*
 * Writes and reads envelopes. envelopeLength judges the header alone, so a reader can learn from
 * 32 bytes how many belong to the whole; decodeEnvelopeFrame builds on it and wants exactly that
 * many. The exported functions check the caller's pointers first and then tell errors through
 * channelStatuses. Decoding copies no payload but points into the bytes it was given.
 */
#include "core/Envelope.h"

#include "core/CallFrame.h"

#include <algorithm>

namespace korvo::core {
namespace {

// Magic, version 1 and two reserved bytes. The kind follows.
constexpr std::array<Byte, 7> beginningOfAll{'K', 'R', 'V', 'E', 1, 0, 0};

// The length takes bytes 8 to 11, the reserved zeros 12 to 15 and the correlation 16 to 31.
// encodeEnvelope writes this layout in order without using the offsets, so both must change
// together.
constexpr std::size_t kindOffset = 7;
constexpr std::size_t lengthOffset = 8;
constexpr std::size_t reservedOffset = 12;
constexpr std::size_t correlationOffset = 16;

} // namespace

Result<std::size_t> envelopeLength(Bytes beginning)
{
    // Must come first: the reads below use fixed offsets within these 32 bytes.
    if (beginning.size() < envelopeHeaderLength)
        return Error::BufferTooSmall;
    const Byte* header = beginning.data();
    if (!std::equal(beginningOfAll.begin(), beginningOfAll.end(), header) || !isEnvelopeKind(header[kindOffset]) ||
        loadBigEndian<std::uint32_t>(header + reservedOffset) != 0)
        return Error::Malformed;
    const std::size_t payload = loadBigEndian<std::uint32_t>(header + lengthOffset);
    // Whoever waits for the rest of an envelope is thus never told to wait for more than 2,101,280
    // bytes in total.
    if (payload > maximumEnvelopePayload)
        return Error::BatchLimit;
    return envelopeHeaderLength + payload;
}

Result<EnvelopeView> decodeEnvelopeFrame(Bytes bytes)
{
    // Bytes missing and bytes left over are refused alike: a payload of 10 needs 42 bytes, and
    // both 41 and 43 are `Malformed`.
    if (TRY(envelopeLength(bytes)) != bytes.size())
        return Error::Malformed;
    EnvelopeView view{.payload = bytes.subspan(envelopeHeaderLength), .kind = bytes[kindOffset], .correlation = {}};
    std::ranges::copy(bytes.subspan(correlationOffset, view.correlation.value.size()), view.correlation.value.begin());
    return view;
}

Result<MutableBytes> encodeEnvelope(const EnvelopeView& envelope, MutableBytes output)
{
    if (!isEnvelopeKind(envelope.kind))
        return Error::Malformed;
    // Also keeps the sum below from overflowing and the payload's length within the 32 bits it is
    // written in.
    if (envelope.payload.size() > maximumEnvelopePayload)
        return Error::BatchLimit;
    if (output.size() < envelopeHeaderLength + envelope.payload.size())
        return Error::BufferTooSmall;
    // The header comes to 7 + 1 + 4 + 4 + 16 = 32 bytes, so the check above covers everything
    // written here.
    ByteWriter writer(output);
    writer.bytes(beginningOfAll);
    writer.bytes({&envelope.kind, 1});
    writer.bigEndian(static_cast<std::uint32_t>(envelope.payload.size()));
    writer.zeros(4);
    writer.bytes(envelope.correlation.bytes());
    writer.bytes(envelope.payload);
    return writer.finish();
}

} // namespace korvo::core

using namespace korvo;
using namespace korvo::core;

// Callers are built against this layout. The correlation ends at 20, and the pointer after it is
// aligned to 24, which holds only where pointers have 8 bytes.
static_assert(sizeof(korvo_envelope) == 40 && offsetof(korvo_envelope, correlation) == 4 &&
              offsetof(korvo_envelope, body) == 24 && offsetof(korvo_envelope, body_length) == 32);

korvo_status korvo_envelope_encode(const korvo_envelope* envelope, uint8_t* output, size_t capacity, size_t* written)
{
    if (envelope == nullptr || written == nullptr)
        return KORVO_INVALID_ARGUMENT;
    *written = 0;
    // The kind is judged while it still has 32 bits: cut to a byte first, 257 would pass as 1.
    if (!isEnvelopeKind(envelope->kind) ||
        !areSeparate({{output, capacity}}, {{envelope->body, envelope->body_length}}))
        return KORVO_INVALID_ARGUMENT;
    const EnvelopeView view{.payload = {envelope->body, envelope->body_length},
                            .kind = static_cast<std::uint8_t>(envelope->kind),
                            .correlation = {std::to_array(envelope->correlation)}};
    return tell(encodeEnvelope(view, {output, capacity}), written);
}

korvo_status korvo_envelope_decode(const uint8_t* bytes, size_t length, korvo_envelope* envelope)
{
    if (envelope == nullptr || !isSound({bytes, length}))
        return KORVO_INVALID_ARGUMENT;
    // Nothing goes into `envelope` before this has succeeded, so a refusal leaves it as it was.
    const auto view = decodeEnvelopeFrame({bytes, length});
    if (!view)
        return channelStatuses(view.error());
    envelope->kind = view->kind;
    std::ranges::copy(view->correlation.value, envelope->correlation);
    // Points into the caller's bytes, so the body is good only as long as they are.
    envelope->body = view->payload.data();
    envelope->body_length = view->payload.size();
    return KORVO_SUCCESS;
}

korvo_status korvo_envelope_size(const uint8_t* bytes, size_t length, size_t* total)
{
    if (total == nullptr || !isSound({bytes, length}))
        return KORVO_INVALID_ARGUMENT;
    return tell(envelopeLength({bytes, length}), total);
}
