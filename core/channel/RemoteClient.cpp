/*
 * Drives the client's side of a connection to a host, direct or through a relay: `first` writes
 * the greeting, `accept` reads the answer and starts the channel, and then `seal` and `receive`
 * carry chunks of envelopes until `close`. The phase guards this order, and a call in the wrong
 * phase changes nothing. Most other failures abandon the client, which wipes the handshake, closes
 * the channel and can't be undone. Over a relay it also answers pings and acknowledges chunks; on
 * a direct connection every record is a chunk.
 */
#include "core/channel/RemoteClient.h"

#include <algorithm>

namespace korvo::core {
namespace {

constexpr std::uint64_t chunksPerAcknowledgement = 4;

Carrier carrierOf(const RemoteClientConfig& config)
{
    return config.relayRoute ? Carrier::Relay : Carrier::Direct;
}

NoiseHandshake handshakeOf(const RemoteClientConfig& config, const ChannelBinding& binding)
{
    const ChannelPrologue prologue = channelPrologue(carrierOf(config), binding);
    return NoiseHandshake({.prologue = prologue.bytes(),
                           .staticPrivate = config.staticPrivate,
                           .ephemeralPrivate = config.ephemeralPrivate,
                           .remoteStatic = config.hostKey,
                           .preSharedKey = config.preSharedKey});
}

} // namespace

// Has to succeed before a client is built from the same configuration, since the constructor takes
// the binding without looking for an error.
Outcome RemoteClient::check(const RemoteClientConfig& config)
{
    TRY(channelBinding(config.opening, config.host, config.hostKey));
    // An invitation must come with a pre-shared key, and any other credential without one.
    if (config.preSharedKey.has_value() != (config.opening.kind == CredentialKind::Invitation))
        return Error::Malformed;
    if (config.assembly.size() < envelopeHeaderLength || config.assembly.size() > maximumEnvelope)
        return Error::BufferTooSmall;
    return {};
}

RemoteClient::RemoteClient(const RemoteClientConfig& config)
    : assembler_(config.assembly),
      binding_(*channelBinding(config.opening, config.host, config.hostKey)),
      openingLength_(static_cast<std::uint8_t>(config.opening.length())),
      carrier_(carrierOf(config))
{
    // Made here and not in the list above because it needs the finished `binding_` for its
    // prologue.
    handshake_ = handshakeOf(config, binding_);
    channel_.sessionId = config.opening.session;
    channel_.context = config.relayRoute.value_or(config.host.value);
}

Result<MutableBytes> RemoteClient::first(MutableBytes output)
{
    if (phase_ != Phase::New)
        return Error::OutOfOrder;
    const auto record = writeFirst(output);
    // Even too small an output is final here, as `writeFirst` doesn't tell the failures apart.
    if (!record)
        abandon();
    return record;
}

// The relay routes by the frame's header, so that comes first there; a host with a direct connection has to know whom
// it talks to before it reads anything else.
Result<MutableBytes> RemoteClient::writeFirst(MutableBytes output)
{
    // The opening is the beginning of the binding. It goes out in the clear here, and again inside
    // the encrypted payload as part of the whole binding.
    const Bytes opening = binding_.bytes().first(openingLength_);
    const ChannelHeader header = channelHeader(channel_.sessionId, handshakeCounter);
    ByteWriter writer(output);
    writer.bytes(carrier_ == Carrier::Relay ? Bytes(header) : opening);
    writer.bytes(carrier_ == Carrier::Relay ? opening : Bytes(header));
    const std::size_t before = TRY(writer.finish()).size();
    const auto message = TRY(handshake_.writeMessage(binding_.bytes(), output.subspan(before)));
    phase_ = Phase::Greeted;
    return output.first(before + message.size());
}

Result<std::optional<RemoteClient::MailboxReply>> RemoteClient::accept(Bytes record)
{
    if (phase_ != Phase::Greeted)
        return Error::OutOfOrder;
    const auto reply = readAnswer(record);
    if (!reply)
        abandon();
    return reply;
}

Result<std::optional<RemoteClient::MailboxReply>> RemoteClient::readAnswer(Bytes record)
{
    const ChannelFrame frame = TRY(ChannelFrame::parse(record));
    if (frame.kind != ChannelFrameKind::Handshake || frame.session != channel_.sessionId)
        return Error::AuthenticationFailed;

    // Room for the longest binding and a mailbox reply, whichever carrier is used.
    Secret<std::tuple_size_v<decltype(binding_.storage)> + sizeof(MailboxReply)> storage;
    const Bytes payload = TRY(handshake_.readMessage(frame.body, storage.mutableBytes()));
    const Bytes expected = binding_.bytes();
    const std::size_t replyLength = carrier_ == Carrier::Relay ? sizeof(MailboxReply) : 0;
    // The host must send back the same binding, followed by a mailbox reply if there is a relay
    // and by nothing if not. The length is compared first, so that taking the front part stays in
    // range.
    if (payload.size() != expected.size() + replyLength ||
        !equalInConstantTime(payload.first(expected.size()), expected))
        return Error::AuthenticationFailed;

    // The channel gets its keys only after the binding has matched.
    channel_.begin(TRY(handshake_.split()));
    phase_ = Phase::Established;
    if (carrier_ == Carrier::Direct)
        return std::nullopt;
    MailboxReply reply;
    // Copied out, because the payload lies in local storage that ends with this function.
    std::ranges::copy(payload.last(replyLength), reply.begin());
    return reply;
}

Result<MutableBytes> RemoteClient::seal(Bytes envelope, std::uint16_t index, MutableBytes output)
{
    if (phase_ != Phase::Established)
        return Error::OutOfOrder;
    // The lambda catches the early returns of `TRY`, so that a bad chunk and a failed seal both
    // reach the `abandon` below.
    const auto sealed = [&]() -> Result<MutableBytes> {
        const DirectChunk chunk = TRY(directChunk(envelope, index));
        return channel_.seal(chunk.header, chunk.data, output);
    }();
    if (!sealed)
        abandon();
    return sealed;
}

Result<RemoteClient::Received> RemoteClient::receive(Bytes record, MutableBytes work, MutableBytes reply)
{
    if (phase_ != Phase::Established)
        return Error::OutOfOrder;
    // Asked for before the record is opened, whether or not a reply will be due. The caller can
    // come back with the same record and more room, as nothing has been used up yet.
    if (reply.size() < closingRecord)
        return Error::BufferTooSmall;
    work = work.first(std::min(work.size(), maximumChannelFrame));
    const auto received = take(record, work, reply);
    // The decrypted record was in `work`, and it is no longer than the record itself. This runs on
    // success and failure alike.
    wipe(work.first(std::min(work.size(), record.size())));
    if (!received)
        abandon();
    return received;
}

Result<RemoteClient::Received> RemoteClient::take(Bytes record, MutableBytes work, MutableBytes reply)
{
    const Bytes plain = TRY(channel_.open(record, work));
    if (carrier_ == Carrier::Direct) // where the connection itself tells whether the other side is there
        return takeChunk(plain, reply);

    const ChannelMessage message = TRY(ChannelMessage::decode(plain));
    switch (message.kind) {
    case ChannelMessageKind::Chunk:
        // The whole plain text goes on, header included, since the assembler reads that itself.
        return takeChunk(plain, reply);
    case ChannelMessageKind::Ping:
        return answer({ChannelMessageKind::Pong, message.value}, reply);
    case ChannelMessageKind::Refusal:
        // The event is a success for `receive`, which therefore won't abandon the client; it has
        // to happen here.
        abandon();
        return Received{.event = Event::Refused};
    case ChannelMessageKind::Close:
        abandon();
        return Received{.event = Event::Closed};
    // A host has no reason to send these to a client, so they end the connection like any
    // unreadable message.
    case ChannelMessageKind::Pong:
    case ChannelMessageKind::Acknowledgement:
        break;
    }
    return Error::Malformed;
}

Result<RemoteClient::Received> RemoteClient::takeChunk(Bytes chunk, MutableBytes reply)
{
    const auto envelope = TRY(assembler_.push(chunk));
    Received received;
    // Only chunks that the assembler took are counted. The 4th and the 8th bring an
    // acknowledgement that carries the total, 4 and then 8; `reset` leaves the count alone, so it
    // runs on across envelopes.
    if (carrier_ == Carrier::Relay && ++chunksReceived_ % chunksPerAcknowledgement == 0)
        received = TRY(answer({ChannelMessageKind::Acknowledgement, chunksReceived_}, reply));
    // Set last, because an acknowledgement replaces the whole of `received`.
    received.envelope = envelope;
    return received;
}

Result<RemoteClient::Received> RemoteClient::answer(const ChannelMessage& message, MutableBytes reply)
{
    return Received{.event = Event::Reply, .reply = TRY(channel_.seal(message.encode(), reply))};
}

Outcome RemoteClient::reset()
{
    // Refused while an envelope is still incomplete, so its chunks can't be dropped by mistake.
    if (phase_ != Phase::Established || !assembler_.isComplete())
        return Error::OutOfOrder;
    assembler_.reset();
    return {};
}

Result<MutableBytes> RemoteClient::close(MutableBytes output)
{
    if (phase_ != Phase::Established)
        return Error::OutOfOrder;
    if (output.size() < closingRecord)
        return Error::BufferTooSmall;
    const auto sealed = channel_.seal({}, output);
    // Whether or not sealing worked, the client is finished. Only the two checks above leave it
    // open for another try.
    abandon();
    return sealed;
}

void RemoteClient::abandon()
{
    handshake_.wipe();
    channel_.close();
    assembler_.reset();
    // No method accepts this phase, so each later call that checks it gets `OutOfOrder`.
    phase_ = Phase::Closed;
}

} // namespace korvo::core
