/*
 * Packs events into the form that `readEventBatch` takes. `check` goes over all of them before the
 * first byte is written, so a bad sequence or too much data leaves `into` untouched. Lack of room
 * shows only at the end, from `finish`.
 */
#include "core/records/EventBatchWriter.h"

namespace korvo::core {
namespace {

Outcome check(std::span<const SessionEvent> events)
{
    std::size_t size = batchHeadSize;
    for (const SessionEvent& event : events) {
        if (event.sequence == 0)
            return Error::Malformed;
        size += sizeInBatch(event);
        if (event.data.size() > maximumEventData || size > maximumBatchSize)
            return Error::BatchLimit;
    }
    return {};
}

} // namespace

Result<MutableBytes> writeEventBatch(std::span<const SessionEvent> events, MutableBytes into)
{
    TRY(check(events));
    ByteWriter writer(into);
    writer.bigEndian(Byte{0x30});
    writer.bigEndian(Byte{1});
    // The cast loses nothing: at 80 bytes or more each, at most 204 events get past `check`.
    writer.bigEndian(static_cast<std::uint16_t>(events.size()));
    for (const SessionEvent& event : events) {
        writer.bytes(event.target.bytes());
        writer.bigEndian(event.sequence);
        writer.bytes(event.message.bytes());
        // Kind 5 becomes 0x05000000. The caller keeps to the kinds 1 to 5, which the reader takes.
        writer.bigEndian(event.kind << 24); // one byte, and three that are reserved
        writer.bigEndian(static_cast<std::uint32_t>(event.data.size()));
        writer.bytes(event.data);
    }
    return writer.finish();
}

} // namespace korvo::core
