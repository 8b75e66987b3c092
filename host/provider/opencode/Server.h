#pragma once

#include "base/Result.h"

#include <span>
#include <string>

namespace korvo {
class RandomSource;
}

namespace korvo::host::opencode {

// "korvo-host opencode-server PROGRAM ARGUMENT…": OpenCode is a server. This starts it, and speaks for it on its
// standard input and output as other agents speak for themselves. In go whole HTTP requests (`openCodeRequest`), out
// comes a line for each event and for each answer:
//
//     {"korvo_http":{"request_id":"korvo-prompt-c1","status":204,"body":""}}
//
// So OpenCode outlives a daemon like all agents, with everything that it says meanwhile, and nobody but the two knows
// the server's password. Returns the exit status once either side has hung up. `EntropyUnavailable`, `SystemResources`.
Result<int> runServer(std::span<const std::string> command, int connection, RandomSource& random);

} // namespace korvo::host::opencode
