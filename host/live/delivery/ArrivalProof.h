#pragma once

#include "base/Result.h"
#include "core/records/provider/ProviderRecord.h"

#include <span>

namespace korvo {
class Store;
}

namespace korvo::host {

struct LiveSession;

// After a crash nobody can know whether some inputs have reached their agent, so it takes no other until the turn that
// they were for has ended. What it says before may prove that they did: work in the turn that one began, or a reply that
// names one. Their commands are dispatched then, and this is true once none is left in doubt. Only within the
// transaction that stores these records.
Result<bool> proveArrival(Store& store, const LiveSession& session, std::span<const ProviderRecord> records);

} // namespace korvo::host
