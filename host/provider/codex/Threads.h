#pragma once

#include "host/provider/codex/Line.h"

// Codex's sub-agents have threads of their own on the same connection. At most 32 are shown at once and 48 known; their
// work stands under the call that started them. A thread that the session never started shows nothing.
namespace korvo::host::codex {

// A request or notification of another thread than the session's own. False when it isn't one.
Result<bool> readOtherThread(const Line& line);

// The item of a call, or of the session's own thread, may tell which threads are its sub-agents. `caller` is the
// sub-agent that made the call, if one did. `ProviderSubagentLimit` when no more can be kept apart.
Outcome followSubAgents(const Line& line, const SubAgent* caller);

} // namespace korvo::host::codex
