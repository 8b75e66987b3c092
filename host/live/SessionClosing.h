#pragma once

#include "base/Result.h"

namespace korvo::host {

struct LiveServices;
struct LiveSession;

// Once the agent has ended and all that it said is stored: tells how it ended, settles what still waited for it, ends the
// run and lets go of its guardian. True when that is done. It can be called again after an error.
Result<bool> closeLiveSession(LiveServices& services, LiveSession& session);

} // namespace korvo::host
