/*
 * Converts targets and events between the C++ types and the C structs, and pins the layout of the
 * latter at compile time. Targets are copied bit by bit, while events go field by field. The data
 * of an event is passed as pointer and length, so both forms share the same bytes and neither owns
 * them.
 */
#pragma once

#include "core/korvo_core.h"
#include "core/records/EventBatch.h"

// Targets and session events as they cross the C interface.
namespace korvo::core {

static_assert(sizeof(korvo_target) == 48 && offsetof(korvo_target, session) == 16 &&
              offsetof(korvo_target, incarnation) == 32);

// The offsets assume pointers of 8 bytes. `kind` ends at 76, and the gap up to 80 aligns `data`.
static_assert(sizeof(korvo_event) == 96);
static_assert(offsetof(korvo_event, target) == 0);
static_assert(offsetof(korvo_event, sequence) == 48);
static_assert(offsetof(korvo_event, message) == 56);
static_assert(offsetof(korvo_event, kind) == 72);
static_assert(offsetof(korvo_event, data) == 80);
static_assert(offsetof(korvo_event, length) == 88);

inline SessionTarget importTarget(const korvo_target& target)
{
    // Compiles only while both types have the same size and can be copied as bytes.
    return std::bit_cast<SessionTarget>(target);
}

inline korvo_target exportTarget(const SessionTarget& target)
{
    return std::bit_cast<korvo_target>(target);
}

inline SessionEvent importEvent(const korvo_event& event)
{
    return {importTarget(event.target), event.sequence, *MessageId::from(event.message), event.kind,
            {event.data, event.length}};
}

inline korvo_event exportEvent(const SessionEvent& event)
{
    korvo_event exported{.target = exportTarget(event.target), .sequence = event.sequence, .kind = event.kind,
                         .data = event.data.data(), .length = event.data.size()};
    // A C array can't be initialized from another array, so the message is copied in afterwards.
    std::ranges::copy(event.message.value, exported.message);
    return exported;
}

} // namespace korvo::core
