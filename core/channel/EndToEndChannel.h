#pragma once

#include "core/channel/ChannelFrame.h"
#include "core/channel/NoiseSymmetricState.h"

#include <array>

namespace korvo::core {

// Accepts each counter once, in any order within the newest 2,048.
class ReplayWindow {
public:
    bool isNew(std::uint64_t counter) const;
    void accept(std::uint64_t counter); // one that is new

private:
    static constexpr std::uint64_t size = 2'048;

    std::uint64_t& word(std::uint64_t counter) { return seen_[counter % size / 64]; }
    static std::uint64_t bit(std::uint64_t counter) { return std::uint64_t{1} << counter % 64; }

    std::uint64_t highest_ = 0;
    std::array<std::uint64_t, size / 64> seen_{};
    bool isValid_ = false;
};

// Which end sealed a frame, so that none can be sent back to its sender.
enum class ChannelDirection : std::uint8_t { FromInitiator = 1, FromResponder = 2 };

// What a channel is about, known to both ends and never sent: the host's identifier on a direct connection, the host's
// relay route through the relay.
using ChannelContext = std::array<Byte, 16>;

using AssociatedData = std::array<Byte, channelHeaderLength + 17>;
AssociatedData channelAssociatedData(const ChannelContext& context, const ChannelHeader& header,
                                     ChannelDirection direction);

// One end of an established channel. Records go in and come out of padded, numbered and encrypted frames, in the
// caller's buffers. No failure changes the channel.
struct EndToEndChannel {
    static constexpr std::size_t overhead = 33; // what a frame is longer than its padded record
    static constexpr std::size_t maximumRecord = 262'107;

    Secret<32> sendKey;
    Secret<32> receiveKey;
    std::uint64_t sendCounter = 0;
    ReplayWindow received;
    ChannelSessionId sessionId{};
    ChannelContext context{};
    ChannelDirection direction = ChannelDirection::FromInitiator;
    bool closed = true;

    void begin(ChannelKeys keys);
    void close(); // wipes the keys

    // The frame, inside `output`: `Closed`, `NonceExhausted`, `Malformed` when the record is too long,
    // `BufferTooSmall`. The record may come in two pieces.
    Result<MutableBytes> seal(Bytes record, MutableBytes output) { return seal(record, {}, output); }
    Result<MutableBytes> seal(Bytes head, Bytes rest, MutableBytes output);

    // The record, inside `output`: `Closed`, `Malformed`, `ControlFrame`, `WrongSession`, `Replay`, `BufferTooSmall` or
    // `AuthenticationFailed`. Whatever was decrypted is wiped then.
    Result<MutableBytes> open(Bytes frame, MutableBytes output);
};

} // namespace korvo::core
