#pragma once

#include "base/Identifier.h"

// The envelope around every message between app, host, agents and command line: 32 bytes of header, then the payload.
namespace korvo::core {

inline constexpr std::size_t envelopeHeaderLength = 32;
inline constexpr std::size_t maximumEnvelopePayload = 2'101'248;
inline constexpr std::size_t maximumEnvelope = envelopeHeaderLength + maximumEnvelopePayload;

struct EnvelopeView {
    Bytes payload; // inside the bytes that were decoded
    std::uint8_t kind = 0;
    RequestId correlation; // a reply has that of its request
};

constexpr bool isEnvelopeKind(std::uint32_t kind)
{
    return kind >= 1 && kind <= 8;
}

// One whole envelope and nothing else. `BufferTooSmall`, `Malformed` or `BatchLimit`.
Result<EnvelopeView> decodeEnvelopeFrame(Bytes bytes);

// The length of the whole envelope that begins like this. At least the header must be there.
Result<std::size_t> envelopeLength(Bytes beginning);

// The part of `output` that was written. `Malformed` for a kind that doesn't exist, `BatchLimit` or `BufferTooSmall`.
Result<MutableBytes> encodeEnvelope(const EnvelopeView& envelope, MutableBytes output);

} // namespace korvo::core
