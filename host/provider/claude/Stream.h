#pragma once

#include "host/provider/Translation.h"
#include "host/provider/claude/StreamState.h"

namespace korvo::host::claude {

// A "stream_event" line: a piece of what the assistant is saying right now. Messages hold blocks and blocks hold
// pieces, strictly one after the other; anything else is `InvalidProviderStreamOrder`. Blocks of unknown types are passed
// over, and so is what sub-agents stream: their whole messages come anyway.
Outcome readStreamEvent(const json::Value& line, std::string_view nativeSession, StreamState& state, Arena& arena,
                        RecordList& records);

} // namespace korvo::host::claude
