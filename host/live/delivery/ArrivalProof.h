#pragma once

#include "base/Result.h"
#include "core/records/provider/ProviderRecord.h"

#include <span>

namespace korvo::host {

struct LiveServices;
struct LiveSession;

// After a crash nobody can know whether some inputs have reached their agent. What it says next may prove that they did:
// work in the turn that one began, the result of the tool that one allowed, or a reply that names one. Such an input is
// settled now, so that the person's words stand in the history before the answer. To be called before these records are
// stored.
Outcome settleArrivals(LiveServices& services, LiveSession& session, std::span<const ProviderRecord> records);

} // namespace korvo::host
