#pragma once

#include <cstdint>

namespace korvo::host {

struct LiveServices;
struct LiveSession;

// Writes to the agent what it takes now of the session's input, once the command behind it is on disk. In the end
// `InputDelivery::state` says what became of it: dispatched, failed when no byte has left, or partial. Input that the
// agent can't get any more, or not in time, is given up.
void pushInputDelivery(const LiveServices& services, LiveSession& session, std::int64_t now);

// An input of which nothing has left can still be taken back. False when it's too late for that.
bool cancelInput(LiveSession& session);

} // namespace korvo::host
