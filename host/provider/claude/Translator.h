#pragma once

#include "host/provider/Translation.h"
#include "host/provider/claude/StreamState.h"

namespace korvo::host::claude {

// One line of Claude Code's output, parsed. It joins whole messages to what was streamed of them, and carries limits
// from where they show to the turn that they end. `state` may have changed when this fails, so hand in a copy.
Outcome translateLine(const json::Value& line, std::string_view nativeSession, StreamState& state, Arena& arena,
                      RecordList& records);

// What a newer release than the reviewed one may say: `records` are those of the line. A harmless line that isn't known
// becomes a status, any other ends the session as `UnqualifiedProviderStop`.
Outcome screenLine(const json::Value& line, std::string_view nativeSession, RecordList& records);

} // namespace korvo::host::claude
