#pragma once

#include "host/provider/ProviderFailure.h"

namespace korvo::host {

struct LiveServices;
struct LiveSession;

// Ends an agent whose output can't be accepted, or that doesn't do what it must, and nobody else: the session's record
// tells the person, the log tells whoever looks into it, and no more is read from the agent. An error is storage trouble;
// call it again then. `isClosed`: the agent has closed its output without ending.
Outcome stopOnProtocolFailure(LiveServices& services, LiveSession& session, ProviderFailure failure,
                              bool isClosed = false);

} // namespace korvo::host
