/*
 * Seals records into padded, encrypted frames and opens those of the other end. `begin` sets the
 * keys and starts the numbering anew, while session, context and direction have to be set
 * separately. The send counter serves as the nonce and travels in the header; on receipt the
 * replay window is asked before decryption and updated only after it. Both ends must hold the same
 * session and context, or nothing opens.
 */
#include "core/channel/EndToEndChannel.h"

#include "base/Aead.h"

#include <algorithm>
#include <bit>

namespace korvo::core {
namespace {

constexpr std::size_t lengthField = 4;
constexpr std::size_t smallestPadded = 256;
constexpr std::size_t largestPadded = maximumChannelFrame - EndToEndChannel::overhead;
static_assert(EndToEndChannel::maximumRecord == largestPadded - lengthField);

// Powers of two hide how long a record is. The last step is what the largest frame holds.
std::size_t paddedLength(std::size_t record)
{
    // A record of 300 bytes needs 304 and gets 512; one of 10 gets 256. A full chunk's 131,093
    // bytes need 131,097, and the next power, 262,144, is cut to 262,111.
    return std::clamp(std::bit_ceil(record + lengthField), smallestPadded, largestPadded);
}

ChannelDirection opposite(ChannelDirection direction)
{
    return direction == ChannelDirection::FromInitiator ? ChannelDirection::FromResponder
                                                        : ChannelDirection::FromInitiator;
}

} // namespace

bool ReplayWindow::isNew(std::uint64_t counter) const
{
    if (!isValid_ || counter > highest_)
        return true;
    // With 5,000 as the highest, 2,953 can still be new, but 2,952 shares its slot with 5,000 and
    // is refused.
    return highest_ - counter < size && (seen_[counter % size / 64] & bit(counter)) == 0;
}

void ReplayWindow::accept(std::uint64_t counter)
{
    // Moving on reuses the slots of counters 2,048 lower, so they are cleared first. Going from 10
    // to 13 clears 11, 12 and 13; a jump of the whole size or more clears everything.
    if (isValid_ && counter > highest_) {
        if (counter - highest_ >= size)
            seen_.fill(0);
        else
            for (std::uint64_t passed = highest_ + 1; passed <= counter; ++passed)
                word(passed) &= ~bit(passed);
    }
    if (!isValid_ || counter > highest_)
        highest_ = counter;
    isValid_ = true;
    word(counter) |= bit(counter);
}

AssociatedData channelAssociatedData(const ChannelContext& context, const ChannelHeader& header,
                                     ChannelDirection direction)
{
    AssociatedData data;
    auto next = std::ranges::copy(header, data.begin()).out;
    next = std::ranges::copy(context, next).out;
    *next = static_cast<Byte>(direction);
    return data;
}

void EndToEndChannel::begin(ChannelKeys keys)
{
    sendKey = std::move(keys.sendKey);
    receiveKey = std::move(keys.receiveKey);
    // The counter is the nonce, so it may restart only under fresh keys.
    sendCounter = 0;
    received = {};
    closed = false;
}

void EndToEndChannel::close()
{
    wipe(sendKey.mutableBytes());
    wipe(receiveKey.mutableBytes());
    closed = true;
}

Result<MutableBytes> EndToEndChannel::seal(Bytes head, Bytes rest, MutableBytes output)
{
    if (closed)
        return Error::Closed;
    // The two highest counters mark handshake and control frames, so data must stop below them.
    if (sendCounter >= controlCounter)
        return Error::NonceExhausted;
    const std::size_t length = head.size() + rest.size();
    if (length > maximumRecord)
        return Error::Malformed;
    const std::size_t padded = paddedLength(length);
    if (output.size() < padded + overhead)
        return Error::BufferTooSmall;

    const ChannelHeader header = channelHeader(sessionId, sendCounter);
    ByteWriter writer(output);
    writer.bytes(header);
    writer.bigEndian(static_cast<std::uint32_t>(length));
    writer.bytes(head);
    writer.bytes(rest);
    writer.zeros(padded - lengthField - length);
    // Encrypted in place: the padded record is overwritten and the tag follows it. A record of 300
    // bytes makes a frame of 512 + 33 = 545.
    const MutableBytes body = output.subspan(channelHeaderLength, padded + ChaCha20Poly1305::tagSize);
    TRY(ChaCha20Poly1305::seal(sendKey, noiseNonce(sendCounter), channelAssociatedData(context, header, direction),
                               body.first(padded), body));
    ++sendCounter;
    return output.first(padded + overhead);
}

Result<MutableBytes> EndToEndChannel::open(Bytes bytes, MutableBytes output)
{
    if (closed)
        return Error::Closed;
    const ChannelFrame frame = TRY(ChannelFrame::parse(bytes));
    if (frame.kind != ChannelFrameKind::Data)
        return Error::ControlFrame;
    // Ensures that the plaintext holds at least the four bytes of the length read below.
    if (bytes.size() < overhead + lengthField)
        return Error::Malformed;
    if (frame.session != sessionId)
        return Error::WrongSession;
    if (!received.isNew(frame.counter))
        return Error::Replay;
    if (output.size() < bytes.size() - overhead)
        return Error::BufferTooSmall;

    // The header is rebuilt from the parsed fields and the direction turned round, so an end's own
    // frame fails to authenticate.
    const MutableBytes plain = TRY(ChaCha20Poly1305::open(
        receiveKey, noiseNonce(frame.counter),
        channelAssociatedData(context, channelHeader(frame.session, frame.counter), opposite(direction)), frame.body,
        output));
    const std::size_t length = loadBigEndian<std::uint32_t>(plain.data());
    if (length > plain.size() - lengthField) {
        wipe(plain);
        return Error::Malformed;
    }
    // Marked only now, so that a frame that fails to authenticate can't use up the counter of a
    // real one.
    received.accept(frame.counter);
    return plain.subspan(lengthField, length);
}

} // namespace korvo::core
