#pragma once

#include "base/Result.h"

#include <cstdint>
#include <optional>

namespace korvo::host {

struct LiveServices;
struct LiveSession;

// Everything of a session but its output: it's started, greeted, given its input, ended when it has to be, and in the end
// recorded as ended. True when nothing is left to do and its place is free. After an error all that is done stays done:
// step it again a quarter of a second later. `now` is monotonic, in nanoseconds.
Result<bool> stepLiveSession(LiveServices& services, LiveSession& session, std::int64_t now);

// When to step it at the latest, whatever happens.
std::optional<std::int64_t> nextStep(const LiveSession& session, std::int64_t now);

} // namespace korvo::host
