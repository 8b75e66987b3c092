#pragma once

#include "base/Result.h"

namespace korvo::host {

class LiveSessions;

// At a start, once it is known which agents still run: an agent whose parent has ended meanwhile, or any above that, is
// ended too, unless it was started to outlive it.
Outcome stopOrphanedChildAgents(LiveSessions& sessions);

} // namespace korvo::host
