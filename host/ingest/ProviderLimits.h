#pragma once

#include "base/Record.h"
#include "core/SessionTarget.h"
#include "core/protocol/SessionParts.h"
#include "core/records/provider/ProviderRecord.h"

namespace korvo {
class Store;
}

// Why an agent waits for its provider, and why its last turn failed, as people are told with the session's status. Both
// are records in `meta`, one for each session. Times are in seconds since 1970.
namespace korvo::host {

using namespace protocol;


// None when there is none of this very run.
Result<std::optional<TurnFailure>> readTurnFailure(Store& store, const core::SessionTarget& run);
Result<std::optional<ProviderWait>> readProviderWait(Store& store, const core::SessionTarget& run);

// From what the agent said. A wait that nobody can tell the end of is taken for five minutes, one that is over already
// isn't noted.
Outcome writeProviderWait(Store& store, const core::SessionTarget& run, const ProviderNotice& notice,
                          std::int64_t milliseconds);
Outcome writeTurnFailure(Store& store, const core::SessionTarget& run, const ProviderNotice& notice);
Outcome forgetTurnFailure(Store& store, const core::SessionTarget& run);

} // namespace korvo::host
