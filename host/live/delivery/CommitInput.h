#pragma once

#include "host/live/InputDelivery.h"
#include "host/session/Reservation.h"

#include <functional>

namespace korvo {
class Store;
}

namespace korvo::host {

struct LiveServices;
struct LiveSession;

struct NewInput {
    InputDelivery delivery;
    ReservationKind kind = ReservationKind::Message;
    std::function<Outcome(Store&)> record; // the command, or that its task is being sent
};

// Gives a session, which has no input now, this one, together with the commit of all that belongs to it. While the store
// can't say whether a failed commit happened, this fails but the session keeps the input: it leaves later or not at all.
// After any other error nothing was written.
Outcome commitInput(const LiveServices& services, LiveSession& session, NewInput input, const Moment& now);

} // namespace korvo::host
