#pragma once

#include "host/provider/Translation.h"

namespace korvo::host::acp {

// One message of an agent that speaks ACP, parsed: what happens in its session, a question to the person, or a reply to
// what the host asked. A reply tells by its id what it answers (RequestIds.h).
Outcome translateMessage(const json::Value& message, std::string_view nativeSession, Arena& arena,
                         RecordList& records);

} // namespace korvo::host::acp
