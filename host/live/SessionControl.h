#pragma once

#include "base/Result.h"

#include <cstdint>

// What is done to an agent's process rather than said to the agent. The command that asks for it must be on disk.
namespace korvo::host {

struct LiveSession;

enum class ProcessControl : std::uint8_t { Stop, Kill };

// From then on nothing new is begun in the session; its end comes by itself. `SessionFailed` when there is no process or
// it can't be reached: then nothing has changed.
Outcome controlSessionProcess(LiveSession& session, ProcessControl control);

// For a run that has to end, whether its agent likes to or not: it gets two seconds for it. Asking again changes nothing.
// `now` is monotonic, in nanoseconds.
Outcome stopAgent(LiveSession& session, std::int64_t now);

} // namespace korvo::host
