/*
 * Reads a packed batch without copying its data. `readEventBatch` checks the head, has `readEvent`
 * take one record after another from the same reader, and then wants nothing left over. `TRY`
 * leaves at the first error. The `data` of each event points into `batch`, which has to outlive
 * the events.
 */
#include "core/records/EventBatch.h"

namespace korvo::core {
namespace {

constexpr Byte format = 0x30;
constexpr Byte version = 1;
constexpr std::uint32_t lastKind = SessionEvent::recordData;

Result<SessionEvent> readEvent(ByteReader& reader)
{
    SessionEvent event;
    event.target = TRY(SessionTarget::read(reader));
    event.sequence = TRY(reader.bigEndian<std::uint64_t>());
    event.message = TRY(MessageId::from(TRY(reader.bytes(sizeof(MessageId)))));

    // The kind is one byte, followed by three that are reserved.
    const auto kindAndReserved = TRY(reader.bigEndian<std::uint32_t>());
    // 0x05000000 gives kind 5 with the reserved bytes zero, while 0x05000001 is refused below.
    event.kind = kindAndReserved >> 24;
    const bool reservedIsZero = (kindAndReserved & 0xFFFFFF) == 0;
    if (!reservedIsZero || event.kind < 1 || event.kind > lastKind || event.sequence == 0)
        return Error::Malformed;

    event.data = TRY(reader.bytes(TRY(reader.bigEndian<std::uint32_t>())));
    return event;
}

} // namespace

Result<std::span<const SessionEvent>> readEventBatch(Bytes batch, std::span<SessionEvent> into)
{
    if (batch.size() > maximumBatchSize)
        return Error::Malformed;
    ByteReader reader(batch);
    if (TRY(reader.bigEndian<Byte>()) != format || TRY(reader.bigEndian<Byte>()) != version)
        return Error::Malformed;
    const std::size_t count = TRY(reader.bigEndian<std::uint16_t>());
    if (count == 0 || count > maximumBatchEvents)
        return Error::BatchLimit;
    // Follows the limit, so a count of 33 is `BatchLimit` however small `into` is. It has to
    // precede `first(count)`, which mustn't reach past the span.
    if (count > into.size())
        return Error::BufferTooSmall;

    for (SessionEvent& event : into.first(count))
        event = TRY(readEvent(reader));
    if (!reader.atEnd())
        return Error::Malformed;
    return into.first(count);
}

} // namespace korvo::core
