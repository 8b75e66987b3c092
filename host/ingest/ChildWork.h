#pragma once

#include "core/SessionTarget.h"
#include "core/records/provider/ProviderRecord.h"

namespace korvo {
class Store;
}

namespace korvo::host {

// An agent's sub-agents and the tasks that it leaves running in the background show in its session's state: a session
// whose turn has ended isn't idle before they are done. This tells the state what the records say of them. `now` is in
// milliseconds since 1970; only within a write transaction.
Outcome followChildWork(Store& store, const core::SessionTarget& session, std::span<const ProviderRecord> records,
                        std::int64_t now);

} // namespace korvo::host
