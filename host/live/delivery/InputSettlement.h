#pragma once

#include "host/live/delivery/CommandBatches.h"

namespace korvo::host {

struct InputDelivery;
struct LiveSession;

// Stores what became of the session's input together with all that follows from it: the message as part of the
// conversation, or the reason why it isn't; the agent's request as answered or open again; a switch that never reached
// the agent as refused. Then there is room for the next input, and the session is stepped again.
std::unique_ptr<BatchedCommand> settlementOf(LiveServices& services, LiveSession& session);

// For an input that an earlier daemon has sent, once it's certain that it has arrived: the same follows from it.
Outcome settleArrived(LiveServices& services, LiveSession& session, const InputDelivery& delivery);

} // namespace korvo::host
