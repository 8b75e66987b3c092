#pragma once

#include "base/Result.h"

#include <cstdint>

namespace korvo::host {

struct LiveServices;
struct LiveSession;

// Writes to the agent what it takes now of the session's input, once the command behind it is on disk. In the end
// `InputDelivery::state` says what became of it: dispatched, failed when no byte has left, or partial. Input that the
// agent can't get any more, or not in time, is given up.
void pushInputDelivery(const LiveServices& services, LiveSession& session, std::int64_t now);

// Has the line of a message with files built, if the agent needs that. `ACPMediaBusy` while others are being built.
Outcome buildPrompt(const LiveServices& services, LiveSession& session);

// As long as no byte of it has left.
bool canTakeBackInput(const LiveSession& session);
void takeBackInput(LiveSession& session);

} // namespace korvo::host
