#pragma once

#include "base/Result.h"

namespace korvo::host {

struct LiveServices;
struct LiveSession;

// Gives an agent that is free what waits for it: the prompt that it was started with, then the tasks in its queue, one
// a turn. Nothing happens while it has other input.
Outcome dispatchQueuedWork(LiveServices& services, LiveSession& session);

// One of the tasks goes out as soon as the agent is free: what is said now comes after it.
Result<bool> hasTaskToSend(const LiveServices& services, const LiveSession& session);

} // namespace korvo::host
