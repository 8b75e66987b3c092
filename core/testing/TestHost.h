/*
 * Plays the responder of an encrypted channel with fixed keys, and prepares what a client needs to
 * talk to it. answer has to come first: it checks the client's opening record, writes the reply
 * and starts the channel with the keys of the finished handshake. seal, sealChunk and open then
 * work on that channel. A record that came by the relay must pass through asDirectRecord before
 * answer can read it.
 */
#pragma once

#include "core/channel/RemoteClient.h"

namespace korvo::core {

// The host's end of a channel for tests: what a real host looks up in its store is simply set here.
struct TestHost {
    Secret<32> secret{std::span<const Byte, 32>(std::array<Byte, 32>{1, 2, 3})};
    Secret<32> ephemeral{std::span<const Byte, 32>(std::array<Byte, 32>{4, 5, 6})};
    Secret<32> invitation{std::span<const Byte, 32>(std::array<Byte, 32>{7, 8, 9})};
    HostId id{{'h', 'o', 's', 't'}};
    // Decides three things in answer: when set, the prologue names the relay as carrier, the reply
    // carries mailboxReply after the binding, and the route is the channel's context. When empty,
    // the context is the host's id.
    std::optional<ChannelContext> relayRoute;
    ByteVector mailboxReply = ByteVector(32, 'm'); // only through the relay
    EndToEndChannel channel;

    PublicKey publicKey() const { return x25519PublicKey(secret); }

    // The answer to a client's first record. Afterwards the channel is open.
    Result<ByteVector> answer(Bytes first)
    {
        const ChannelOpening opening = TRY(ChannelOpening::decode(first));
        const ChannelFrame frame = TRY(ChannelFrame::parse(first.subspan(opening.length())));
        // The session stands in the opening and again in the frame's header, and the two must
        // agree.
        if (frame.kind != ChannelFrameKind::Handshake || frame.session != opening.session)
            return Error::Malformed;
        const ChannelBinding binding = TRY(channelBinding(opening, id, publicKey()));
        const ChannelPrologue prologue = channelPrologue(relayRoute ? Carrier::Relay : Carrier::Direct, binding);
        NoiseHandshake handshake({.prologue = prologue.bytes(),
                                  .staticPrivate = secret,
                                  .ephemeralPrivate = ephemeral,
                                  .remoteStatic = std::nullopt,
                                  .preSharedKey = opening.kind == CredentialKind::Invitation
                                                      ? std::optional<SecretKeyView>(invitation)
                                                      : std::nullopt});
        std::array<Byte, 256> buffer;
        // The client has to send the same binding that the host worked out from the opening, its
        // id and its key. The comparison is over before writeMessage uses the buffer again.
        if (!equalInConstantTime(TRY(handshake.readMessage(frame.body, buffer)), binding.bytes()))
            return Error::AuthenticationFailed;

        ByteVector payload(binding.bytes().begin(), binding.bytes().end());
        if (relayRoute)
            append(payload, mailboxReply);
        ByteVector record(512);
        const auto message = TRY(handshake.writeMessage(payload, buffer));
        // The 512 bytes are only room for the frame; wrap tells how many of them count.
        record.resize(TRY(ChannelFrame::wrap(ChannelFrameKind::Handshake, opening.session, message, record)).size());
        channel.sessionId = opening.session;
        channel.context = relayRoute.value_or(id.value);
        channel.direction = ChannelDirection::FromResponder;
        channel.begin(TRY(handshake.split()));
        return record;
    }

    Result<ByteVector> seal(Bytes record)
    {
        ByteVector frame(maximumChannelFrame);
        frame.resize(TRY(channel.seal(record, frame)).size());
        return frame;
    }

    Result<ByteVector> sealChunk(Bytes envelope, std::uint16_t index)
    {
        ByteVector chunk(chunkHeaderLength + chunkDataLength);
        return seal(TRY(encodeDirectChunk(envelope, index, chunk)));
    }

    Result<ByteVector> open(Bytes frame)
    {
        ByteVector record(maximumChannelFrame);
        const MutableBytes opened = TRY(channel.open(frame, record));
        // What is returned must be a copy, since the buffer ends with this call.
        return ByteVector(opened.begin(), opened.end());
    }
};

// For a client with a direct connection to this host.
inline RemoteClientConfig clientConfig(const TestHost& host, const Secret<32>& secret, MutableBytes assembly)
{
    // One secret serves as both static and ephemeral key. Tests with an invitation or the relay
    // must fill in the pre-shared key or the route themselves, as both are left empty here.
    return {.staticPrivate = secret,
            .ephemeralPrivate = secret,
            .hostKey = host.publicKey(),
            .host = host.id,
            .opening = {.session = {1}},
            .preSharedKey = std::nullopt,
            .relayRoute = std::nullopt,
            .assembly = assembly};
}

// Through the relay the frame's header comes first. The relay hands the host the opening record first, as on a direct
// connection.
inline Result<ByteVector> asDirectRecord(Bytes relayed)
{
    // Turns header, opening, rest into opening, header, rest, without changing a byte within them.
    // The input must be at least as long as the header, or the subspan is out of range.
    const std::size_t opening = TRY(ChannelOpening::decode(relayed.subspan(channelHeaderLength))).length();
    ByteVector record;
    append(record, relayed.subspan(channelHeaderLength, opening));
    append(record, relayed.first(channelHeaderLength));
    append(record, relayed.subspan(channelHeaderLength + opening));
    return record;
}

} // namespace korvo::core
