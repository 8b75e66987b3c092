#pragma once

#include "host/provider/opencode/Event.h"

// Every sub-agent of OpenCode has a conversation of its own on the same server. At most 32 are shown at once and 48
// known; their work stands under their own ids. A conversation that the session never started shows nothing.
namespace korvo::host::opencode {

// An event of the conversation `speaker`, which isn't the session's own.
Outcome readOther(const Event& event, const LineContext& context, std::string_view speaker);

// A part of the session's own conversation, or of `caller`, may tell that a sub-agent begins. `ProviderSubagentLimit`
// when no more can be kept apart.
Outcome followTask(const Event& event, const LineContext& context, std::string_view caller);

void endTasks(State& state); // with the turn

} // namespace korvo::host::opencode
