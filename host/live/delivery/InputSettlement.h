#pragma once

#include "base/Result.h"

namespace korvo::host {

struct LiveServices;
struct LiveSession;
struct Moment;

// Stores what became of the session's input together with all that follows from it: the message as part of the
// conversation, or the reason why it isn't; the agent's request as answered or open again; a switch that never reached
// the agent as refused. Then there is room for the next input. When this fails nothing has changed: do it again.
Outcome settleInput(LiveServices& services, LiveSession& session, const Moment& now);

} // namespace korvo::host
