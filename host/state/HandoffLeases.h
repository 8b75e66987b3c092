#pragma once

#include "host/state/Lifecycle.h"

namespace korvo {
class Store;
}

namespace korvo::host {

// After a stop that left agents running, each of them must still have its guardian, or its session must be known to
// have ended or begun anew. `HostProcessLeaseChanged` where one is unaccounted for: it may be running unseen.
Outcome checkHandoffLeases(const HostLifecycle& lastRun, int stateFolder, Store& store);

} // namespace korvo::host
