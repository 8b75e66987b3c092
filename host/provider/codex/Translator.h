#pragma once

#include "host/provider/Translation.h"
#include "host/provider/codex/State.h"

namespace korvo::host::codex {

// One line of Codex's app server, parsed: an answer to the host, a request, or a notification. `state` may have changed
// when this fails, so hand in a copy.
Outcome translateLine(const json::Value& message, const LineContext& context, State& state, Arena& arena,
                      RecordList& records);

} // namespace korvo::host::codex
