#pragma once

#include "host/provider/Translation.h"
#include "host/provider/opencode/State.h"

namespace korvo::host::opencode {

// An event of the server, or its answer to a request of the host, as Server.h writes them.
Outcome translateLine(const json::Value& message, const LineContext& context, State& state, Arena& arena,
                      RecordList& records);

} // namespace korvo::host::opencode
