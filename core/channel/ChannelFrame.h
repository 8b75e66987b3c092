#pragma once

#include "base/Bytes.h"

#include <array>

// The frame around everything that crosses an encrypted channel. Its header stays readable for those in between:
//
//     0   1 byte    version, 1
//     1   8 bytes   session identifier, opaque
//     9   8 bytes   counter, big-endian; the two highest values mark the frames that carry no data
//     17  the rest  body
namespace korvo::core {

using ChannelSessionId = std::array<Byte, 8>;

inline constexpr std::size_t channelHeaderLength = 17;
inline constexpr std::size_t minimumChannelFrame = 33;
inline constexpr std::size_t maximumChannelFrame = 262'144;

inline constexpr std::uint64_t handshakeCounter = UINT64_MAX;
inline constexpr std::uint64_t controlCounter = UINT64_MAX - 1;

enum class ChannelFrameKind : std::uint8_t {
    Data = 0,
    Handshake = 1, // the body is a handshake message of 48 to 65,535 bytes
    Control = 2,   // the body is 16 zero bytes: the channel was reset
};

struct ChannelFrame {
    ChannelFrameKind kind;
    ChannelSessionId session;
    std::uint64_t counter;
    Bytes body; // inside the bytes that were parsed

    // `Malformed` unless the bytes are exactly one frame.
    static Result<ChannelFrame> parse(Bytes bytes);

    // Frames a handshake message, or the empty body of a control frame. `Malformed` or `BufferTooSmall`.
    static Result<MutableBytes> wrap(ChannelFrameKind kind, const ChannelSessionId& session, Bytes body,
                                     MutableBytes output);
};

using ChannelHeader = std::array<Byte, channelHeaderLength>;
ChannelHeader channelHeader(const ChannelSessionId& session, std::uint64_t counter);

} // namespace korvo::core
