#pragma once

#include "core/records/provider/ItemIdentity.h"

namespace korvo {
class Store;
}

namespace korvo::host {

// What holds the pieces of a streamed message together, over batches and over restarts of the daemon: the client never
// forgets it either. Kept for the session's latest run.
Result<core::StreamMemo> readItemMemo(Store& store, const core::SessionTarget& session);
Outcome writeItemMemo(Store& store, const core::SessionTarget& session, const core::StreamMemo& memo);

} // namespace korvo::host
