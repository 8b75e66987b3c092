#pragma once

#include "core/channel/ChannelBinding.h"
#include "core/channel/ChannelMessage.h"
#include "core/channel/DirectChunks.h"
#include "core/channel/EndToEndChannel.h"
#include "core/channel/NoiseHandshake.h"

namespace korvo::core {

struct RemoteClientConfig {
    SecretKeyView staticPrivate;
    SecretKeyView ephemeralPrivate; // fresh random bytes
    PublicKey hostKey;
    HostId host;
    ChannelOpening opening;
    std::optional<SecretKeyView> preSharedKey; // an invitation's
    std::optional<ChannelContext> relayRoute;  // through the relay; without, the connection is direct
    MutableBytes assembly;                     // lent for as long as the client lives: room for the largest envelope
};

// The client's end of the encrypted channel to a host: whole envelopes on this side, sealed records on the other.
// `first`, then `accept` of the host's answer, then any `seal` and `receive`, then `close`.
//
// A call out of turn is `OutOfOrder` and changes nothing. Any failure of the work itself closes the channel, which
// wipes its keys and whatever it had received; start anew with another client then. Nothing here allocates.
class RemoteClient {
public:
    static constexpr std::size_t closingRecord = 289; // also the length of every reply

    // `Malformed`, or `BufferTooSmall` for an assembly buffer of under 32 bytes or of more than an envelope needs.
    static Outcome check(const RemoteClientConfig& config);

    // The config has passed `check`.
    explicit RemoteClient(const RemoteClientConfig& config);
    ~RemoteClient() { abandon(); }
    RemoteClient(const RemoteClient&) = delete;
    RemoteClient& operator=(const RemoteClient&) = delete;

    // The opening record with the first handshake message.
    Result<MutableBytes> first(MutableBytes output);

    // The host's answer. Through the relay it brings 32 bytes about the client's mailbox.
    using MailboxReply = std::array<Byte, 32>;
    Result<std::optional<MailboxReply>> accept(Bytes record);

    Result<MutableBytes> seal(Bytes envelope, std::uint16_t chunk, MutableBytes output);

    enum class Event : std::uint8_t { None, Reply, Refused, Closed };
    struct Received {
        Event event = Event::None;
        Bytes reply;                   // to be sent to the host before anything else
        std::optional<Bytes> envelope; // whole, in the assembly buffer until `reset`
    };
    // `work` gets the decrypted record for a moment; `reply` has room for `closingRecord` bytes, or `BufferTooSmall`.
    Result<Received> receive(Bytes record, MutableBytes work, MutableBytes reply);

    // Makes room for the next envelope, once one was received.
    Outcome reset();

    // The record that tells the host of the end.
    Result<MutableBytes> close(MutableBytes output);

    // Ends the channel without a word.
    void abandon();

    MutableBytes assembly() const { return assembler_.buffer(); }

private:
    enum class Phase : std::uint8_t { New, Greeted, Established, Closed };

    Result<MutableBytes> writeFirst(MutableBytes output);
    Result<std::optional<MailboxReply>> readAnswer(Bytes record);
    Result<Received> take(Bytes record, MutableBytes work, MutableBytes reply);
    Result<Received> takeChunk(Bytes chunk, MutableBytes reply);
    Result<Received> answer(const ChannelMessage& message, MutableBytes reply);

    NoiseHandshake handshake_;
    EndToEndChannel channel_;
    ChunkAssembler assembler_;
    ChannelBinding binding_;
    std::uint8_t openingLength_;
    Carrier carrier_;
    Phase phase_ = Phase::New;
    std::uint64_t chunksReceived_ = 0;
};

} // namespace korvo::core
