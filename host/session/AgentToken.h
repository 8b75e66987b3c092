#pragma once

#include "host/request/Call.h"

namespace korvo {
class Store;
}

namespace korvo::host {

// For a "hello" with the token that the host gave an agent. It must come from that very agent or a process below it: a
// token alone opens nothing. `AgentRefused`, and then the connection is refused whatever it asks for.
Outcome checkAgentToken(Call& call, Store& store);

} // namespace korvo::host
