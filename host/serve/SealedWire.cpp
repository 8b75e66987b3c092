/*
 * Carries whole envelopes over a socket as sealed records, each a four-byte big-endian length and
 * then a frame that holds one chunk. `receive` fills the length, then the record, opens it in
 * place and feeds its chunk to the assembler until an envelope is complete. `send` goes the other
 * way: it seals one chunk, writes it in pieces and only then seals the next. Both directions share
 * the socket and the channel, and the state between calls lives in the fields, so the caller may
 * stop after any step and go on later.
 */
#include "base/Clock.h"
#include "base/Secret.h"
#include "core/channel/ChannelMessage.h"
#include "core/channel/DirectChunks.h"
#include "core/channel/EndToEndChannel.h"
#include "base/EventLoop.h"
#include "host/platform/Sockets.h"
#include "host/serve/Wire.h"

#include <algorithm>
#include <utility>

namespace korvo::host {
namespace {

constexpr std::size_t largestStep = 4'096;
constexpr std::int64_t requestTime = seconds(10); // from its first chunk to its last
constexpr std::uint8_t requestKind = 1;

using LengthField = std::array<Byte, 4>;

class SealedWire final : public Wire {
public:
    SealedWire(FileDescriptor socket, core::EndToEndChannel channel, std::size_t largestPayload, Clock& clock)
        : socket_(std::move(socket)), channel_(std::move(channel)),
          largest_(core::envelopeHeaderLength + largestPayload), clock_(clock)
    {
    }

    int descriptor() const override { return socket_.get(); }

    State receive() override
    {
        if (assembler_.isComplete())
            return State::whole;
        // An empty `record_` means that the length is still coming in. `beginRecord` gives
        // `record_` its size, and `endRecord` takes it away again, so the two phases take turns
        // without a flag.
        const MutableBytes place = record_.empty() ? MutableBytes(length_) : record_.mutableBytes();
        const MutableBytes rest = place.subspan(filled_);
        // Asks for no more than the field or record at hand still lacks, so the next record stays
        // in the socket. A record of 10,000 bytes takes at least three calls: 4,096, 4,096 and
        // 1,808.
        const Moved moved = korvo_host_socket_read(socket_.get(), rest.first(std::min(rest.size(), largestStep)));
        if (moved.state == Moved::State::tryAgain)
            return State::pending;
        if (moved.state != Moved::State::moved)
            return State::closed;
        filled_ += moved.bytes;
        if (filled_ < place.size())
            return State::more;
        filled_ = 0;
        return record_.empty() ? beginRecord() : endRecord();
    }

    const core::EnvelopeView& request() const override { return request_; }

    void finishRequest() override
    {
        // The view and the assembler go before the buffer that the assembler writes to. The empty
        // `envelope_` then tells `takeChunk` that the next chunk begins a new request.
        request_ = {};
        assembler_ = {};
        envelope_ = {};
    }

    bool holdsInput() const override { return false; } // no record is read beyond its end

    State send(Bytes envelope) override
    {
        // Done only between chunks: while part of a sealed one is unsent, the rest of it goes out
        // first.
        if (unsent_.empty() && (clientSpeaks() || !sealChunk(envelope)))
            return State::closed;
        const Moved moved = korvo_host_socket_write(socket_.get(), unsent_.first(std::min(unsent_.size(), largestStep)));
        if (moved.state == Moved::State::tryAgain)
            return State::pending;
        if (moved.state != Moved::State::moved)
            return State::closed;
        unsent_ = unsent_.subspan(moved.bytes);
        // `nextChunk_` already counts the chunk that has just gone. An envelope of exactly two
        // chunks' data gives 2 * length < 2 * length after the second, which is false, so no empty
        // third one follows.
        if (!unsent_.empty() || nextChunk_ * core::chunkDataLength < envelope.size())
            return State::more;
        nextChunk_ = 0;
        sealed_.reset();
        return State::whole;
    }

private:
    State beginRecord()
    {
        const std::size_t length = loadBigEndian<std::uint32_t>(length_.data());
        // Checked before the allocation, so that a length from the socket can't ask for a buffer
        // of any size.
        if (length < core::minimumChannelFrame || length > core::maximumChannelFrame)
            return State::closed;
        record_ = SecretBytes(length);
        return State::more;
    }

    State endRecord()
    {
        SecretBytes record = std::exchange(record_, {}); // opened in its own place, and wiped on every way out
        // The plaintext lies within `record` and goes with it, so the chunk has to be in
        // `envelope_` before this returns.
        const auto opened = channel_.open(record, record.mutableBytes().subspan(core::channelHeaderLength));
        if (!opened)
            return State::closed;
        // All that a client on a socket may say about the channel itself is that it's over.
        const auto message = core::ChannelMessage::decode(*opened);
        if (!message || message->kind != core::ChannelMessageKind::Chunk)
            return State::closed;
        return takeChunk(*opened);
    }

    State takeChunk(Bytes chunk)
    {
        const std::int64_t now = clock_.monotonicNanoseconds();
        if (envelope_.empty()) {
            if (!makeRoom(chunk))
                return State::closed;
            requestDeadline_ = now + requestTime;
        }
        // The time runs from the first chunk and isn't extended by later ones. A chunk at exactly
        // ten seconds still counts, one a nanosecond later doesn't.
        if (now > requestDeadline_)
            return State::closed;
        const auto envelope = assembler_.push(chunk);
        if (!envelope)
            return State::closed;
        if (!*envelope)
            return State::more;
        const auto request = core::decodeEnvelopeFrame(**envelope);
        if (!request || request->kind != requestKind)
            return State::closed;
        request_ = *request;
        return State::whole;
    }

    // An idle client costs no buffer, and a small request only a small one: its first chunk tells how long it will be.
    Outcome makeRoom(Bytes firstChunk)
    {
        // `subspan` beyond the end would be undefined, so a chunk shorter than its header is
        // turned away first.
        if (firstChunk.size() < core::chunkHeaderLength)
            return Error::Malformed;
        const std::size_t length = TRY(core::envelopeLength(firstChunk.subspan(core::chunkHeaderLength)));
        if (length > largest_)
            return Error::BatchLimit;
        envelope_ = SecretBytes(length);
        assembler_ = core::ChunkAssembler(envelope_.mutableBytes());
        return {};
    }

    // Before it has all of its answer a client has nothing to send. What it sends is lost, as is the connection.
    bool clientSpeaks()
    {
        Byte next;
        // Only a byte that has really come counts as speech. Silence and a broken connection both
        // give false, and the write that follows finds out about the latter.
        return korvo_host_socket_read(socket_.get(), {&next, 1}).state == Moved::State::moved;
    }

    Outcome sealChunk(Bytes envelope)
    {
        if (!sealed_)
            sealed_ = std::make_unique_for_overwrite<Byte[]>(sizeof(LengthField) + core::maximumChannelFrame);
        const MutableBytes room(sealed_.get(), sizeof(LengthField) + core::maximumChannelFrame);
        const core::DirectChunk chunk = TRY(core::directChunk(envelope, nextChunk_));
        // The frame is sealed behind four free bytes, since its length is known only afterwards.
        // Length and frame then go out as one piece.
        const Bytes frame = TRY(channel_.seal(chunk.header, chunk.data, room.subspan(sizeof(LengthField))));
        storeBigEndian(room.data(), static_cast<std::uint32_t>(frame.size()));
        unsent_ = room.first(sizeof(LengthField) + frame.size());
        ++nextChunk_;
        return {};
    }

    FileDescriptor socket_;
    core::EndToEndChannel channel_;
    const std::size_t largest_;
    Clock& clock_;

    // The record that is coming in: first its length, then itself.
    LengthField length_{};
    SecretBytes record_;
    // Bytes of the length or of the record, whichever is coming in, that are there already.
    std::size_t filled_ = 0;

    // The request that its chunks make up.
    SecretBytes envelope_;
    core::ChunkAssembler assembler_;
    std::int64_t requestDeadline_ = 0;
    core::EnvelopeView request_;

    // The chunk that is going out.
    std::unique_ptr<Byte[]> sealed_;
    // A view into `sealed_`; empty when the next chunk may be sealed.
    Bytes unsent_;
    std::uint16_t nextChunk_ = 0;
};

} // namespace

std::unique_ptr<Wire> openSealedWire(FileDescriptor socket, core::EndToEndChannel channel, std::size_t largestPayload,
                                     Clock& clock)
{
    return std::make_unique<SealedWire>(std::move(socket), std::move(channel), largestPayload, clock);
}

} // namespace korvo::host
