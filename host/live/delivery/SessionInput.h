#pragma once

#include "base/Result.h"

#include <cstdint>
#include <optional>

// What a running session has for its agent: a control such as a stop, the input that a command prepared, the first
// prompt, and then the tasks that wait in its queue, one after the other.
namespace korvo::host {

struct LiveServices;
struct LiveSession;

// Moves all that on as far as it goes now. Step it when something of it may have changed: a commit has come to disk, the
// agent takes more input, is ready or has ended its turn, its process has ended, or `inputDeadline` has passed. After an
// error nothing is lost: step it again a quarter of a second later. `now` is monotonic, in nanoseconds.
Outcome stepSessionInput(LiveServices& services, LiveSession& session, std::int64_t now);

// The session stays, also when its process has ended, as long as something of its input isn't settled.
bool hasOpenInput(const LiveSession& session);

// When to step it at the latest.
std::optional<std::int64_t> inputDeadline(const LiveSession& session);

} // namespace korvo::host
