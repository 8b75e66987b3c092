#pragma once

#include "base/Result.h"

#include <cstdint>

namespace korvo::host {

struct LiveServices;
struct LiveSession;

// Lets a new agent run once what it is started for is on disk, and records whether it does. Call it again whenever the
// guardian's gate or the start's status has news, or the start's deadline has passed, as long as the session is starting.
// `now` is monotonic, in nanoseconds.
Outcome completeSessionSpawn(LiveServices& services, LiveSession& session, std::int64_t now);

} // namespace korvo::host
