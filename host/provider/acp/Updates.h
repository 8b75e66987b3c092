#pragma once

#include "host/provider/Translation.h"

namespace korvo::host::acp {

// The `update` of a "session/update": what the agent says, thinks and does, and how it stands. One of a kind that isn't
// known becomes a status.
Outcome readUpdate(const json::Value& update, std::string_view nativeSession, Arena& arena, RecordList& records);

} // namespace korvo::host::acp
