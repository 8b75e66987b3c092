#pragma once

#include "core/SessionTarget.h"

namespace korvo {
class Store;
}

// An agent that has used up its budget is held until the person has answered. The time of its grant doesn't run then.
namespace korvo::host {

struct SessionSlot;

// Finds the slot's open budget question in the store, after a restart or when a hold may have ended. Without one,
// `restartClock` lets the grant's time run again. `CorruptStorage` when there are two.
Outcome reconcileBudgetHold(Store& store, SessionSlot& slot, bool restartClock, std::int64_t monotonicNow);

// `at` is when the time stood still, in seconds since 1970.
Outcome stopGrantClock(Store& store, const SessionId& session, std::int64_t at);
Outcome restartGrantClock(Store& store, const SessionId& session, std::int64_t at);

} // namespace korvo::host
