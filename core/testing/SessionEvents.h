/*
 * Writes batches field by field and makes ids from small numbers, so that tests can name hosts,
 * sessions and messages briefly.
 */
#pragma once

#include "core/records/EventBatch.h"

// Events and batches as hosts write them, for tests.
namespace korvo::core {

inline ByteVector buildBatch(std::span<const SessionEvent> events)
{
    ByteVector batch{0x30, 1};
    // The count has 16 bits, so a batch holds at most 65,535 events.
    appendBigEndian(batch, static_cast<std::uint16_t>(events.size()));
    for (const SessionEvent& event : events) {
        append(batch, event.target.bytes());
        appendBigEndian(batch, event.sequence);
        append(batch, event.message.bytes());
        // The kind takes the first of four bytes and the others are zero: 3 becomes 03 00 00 00.
        appendBigEndian(batch, event.kind << 24);
        appendBigEndian(batch, static_cast<std::uint32_t>(event.data.size()));
        append(batch, event.data);
    }
    return batch;
}

template <class Id>
Id idOf(std::uint32_t number)
{
    Id id;
    id.value.fill(static_cast<Byte>(number));
    // Overwrites the start of the fill: 258 gives 00 00 01 02, and the bytes behind stay 02.
    storeBigEndian(id.value.data(), number);
    return id;
}

inline SessionTarget targetOf(std::uint32_t host, std::uint32_t session, std::uint32_t incarnation = 1)
{
    return {idOf<HostId>(host), idOf<SessionId>(session), idOf<IncarnationId>(incarnation)};
}

} // namespace korvo::core
