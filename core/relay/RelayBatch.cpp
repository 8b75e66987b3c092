/*
 * Packs a channel frame into a relay batch and takes single frames out again. A batch is a row of
 * records, each a big-endian length of 4 bytes with its frame behind it, and no count in front.
 * The C functions at the end check the caller's pointers, hand over to the C++ ones and turn their
 * results into statuses.
 */
#include "core/relay/RelayBatch.h"

#include "core/CallFrame.h"
#include "core/channel/ChannelFrame.h"

namespace korvo::core {

Result<std::size_t> directRecordLength(std::span<const Byte, lengthPrefix> prefix)
{
    const std::size_t length = loadBigEndian<std::uint32_t>(prefix.data());
    if (length < minimumChannelFrame || length > maximumChannelFrame)
        return Error::Malformed;
    return length;
}

// The result is one record, which is a batch already; records put one behind the other make a
// larger one.
Result<MutableBytes> encodeRelayBatch(Bytes frame, MutableBytes output)
{
    TRY(ChannelFrame::parse(frame));
    ByteWriter writer(output);
    writer.bigEndian(static_cast<std::uint32_t>(frame.size()));
    writer.bytes(frame);
    return writer.finish();
}

Result<std::optional<Bytes>> relayBatchFrame(Bytes batch, std::uint32_t index)
{
    if (batch.empty() || batch.size() > maximumBatch || index > maximumBatchFrames)
        return Error::Malformed;
    ByteReader reader(batch);
    std::optional<Bytes> wanted;
    std::uint32_t count = 0;
    // Reads on to the end even when the wanted frame is found, so a broken record anywhere spoils
    // the batch for every index.
    for (; !reader.atEnd(); ++count) {
        const Bytes prefix = TRY(reader.bytes(lengthPrefix));
        const Bytes frame = TRY(reader.bytes(TRY(directRecordLength(prefix.first<lengthPrefix>()))));
        TRY(ChannelFrame::parse(frame));
        // Reached only with one frame too many; a batch of exactly the maximum passes.
        if (count == maximumBatchFrames)
            return Error::BatchLimit;
        if (count == index)
            wanted = frame;
    }
    // In a batch of 2, indexes 0 and 1 give frames, 2 succeeds without one and so marks the end,
    // and 3 is an error.
    if (index > count)
        return Error::InvalidArgument;
    return wanted;
}

} // namespace korvo::core

using namespace korvo;
using namespace korvo::core;

korvo_status korvo_direct_record_length(const uint8_t prefix[4], size_t* length)
{
    if (length == nullptr)
        return KORVO_INVALID_ARGUMENT;
    *length = 0;
    if (prefix == nullptr)
        return KORVO_INVALID_ARGUMENT;
    return tell(directRecordLength(std::span<const Byte, lengthPrefix>(prefix, lengthPrefix)), length);
}

korvo_status korvo_relay_batch_encode(const uint8_t* record, size_t length, uint8_t* output, size_t capacity,
                                      size_t* written)
{
    if (written == nullptr)
        return KORVO_INVALID_ARGUMENT;
    *written = 0;
    if (!areSeparate({{output, capacity}, memoryOf(written)}, {{record, length}}))
        return KORVO_INVALID_ARGUMENT;
    return tell(encodeRelayBatch({record, length}, {output, capacity}), written);
}

korvo_status korvo_relay_batch_frame(const uint8_t* batch, size_t length, uint32_t index, uint8_t* output,
                                     size_t capacity, size_t* written)
{
    if (written == nullptr)
        return KORVO_INVALID_ARGUMENT;
    *written = 0;
    if (!areSeparate({{output, capacity}, memoryOf(written)}, {{batch, length}}))
        return KORVO_INVALID_ARGUMENT;
    const auto frame = relayBatchFrame({batch, length}, index);
    if (!frame)
        return channelStatuses(frame.error());
    // At the end of the batch there is no frame, and an empty one is copied in its place.
    return statusOf(copyOut(frame->value_or(Bytes{}), {output, capacity}, *written));
}
