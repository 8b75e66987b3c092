#pragma once

#include "base/FileDescriptor.h"

#include <optional>

namespace korvo::host {

// What an agent has said and nobody has passed on yet.
struct AgentOutput {
    FileDescriptor source; // a pipe, socket or terminal that doesn't block; closed at its end
    ByteVector buffer;     // as large as it may get
    std::size_t held = 0;
    std::int64_t passedOn = 0; // when that was last done, in monotonic nanoseconds
};

// Of all agents together.
struct OutputPace {
    std::uint64_t bytes = 0;
    std::optional<std::int64_t> due; // when something should be passed on, if anything should
};

// Takes what can be had without waiting, as long as there is room. True when that was something. An agent that is being
// watched, or has said much, is due at once.
bool drainAgentOutputPipe(AgentOutput& output, OutputPace& pace, std::int64_t now);

} // namespace korvo::host
