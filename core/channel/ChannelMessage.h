#pragma once

#include "base/Bytes.h"

#include <array>

// What the record of a channel says: a chunk of an envelope, which begins with the envelope's kind (1 to 8), or a
// message about the channel itself. Which messages an end takes is its own affair.
namespace korvo::core {

enum class ChannelMessageKind : std::uint8_t {
    Chunk,
    Close,                  // empty
    Ping = 0xF1,            // answered with a Pong of the same value
    Pong = 0xF2,
    Refusal = 0xF3,         // the host has no room for this channel
    Acknowledgement = 0xF4, // of as many chunks, all told, as the value says
};

struct ChannelMessage {
    ChannelMessageKind kind;
    std::uint64_t value = 0;

    // `Malformed` for a message of the wrong length or a refusal for an unknown reason.
    static Result<ChannelMessage> decode(Bytes record);

    // Any but Chunk and Close.
    std::array<Byte, 9> encode() const;
};

inline constexpr std::uint64_t refusalForCapacity = 1'000;

} // namespace korvo::core
