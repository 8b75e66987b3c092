#pragma once

#include "base/Result.h"

#include <string_view>

namespace korvo {
struct ProviderRecord;
}

namespace korvo::host {

struct LiveServices;
struct LiveSession;

// Puts something that the host itself has to say of an agent into the session's record, in a transaction of its own. A
// run has one incident of each name: saying it again changes nothing.
Outcome recordProviderIncident(const LiveServices& services, LiveSession& session, std::string_view name,
                               const ProviderRecord& record);

} // namespace korvo::host
