#pragma once

#include "host/session/SessionSlot.h"

namespace korvo {
class Store;
}

namespace korvo::host {

// One event of a session besides those of its agent's records. `data` is what the row is to hold. The event's number,
// for the slot once the caller's transaction has committed; `EventLimit`, or `CorruptStorage` when the store is ahead
// of the slot.
Result<std::int64_t> appendHostEvent(Store& store, const SessionSlot& slot, std::string_view kind,
                                     std::string_view data);

} // namespace korvo::host
