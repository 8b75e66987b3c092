#pragma once

#include "host/request/Call.h"

namespace korvo {
class Store;
}

namespace korvo::host {

// What an agent has been doing, as its stored records tell: the latest of them, newest first; or, with a `view`, page
// by page back to the beginning, for the view "tools" only what was done and decided. A terminal has its output
// instead. `InvalidCursor`; `WorkspaceBaseUnknown` for the changes to files, as no session has a workspace of its own.
Result<Answer> replySessionActivity(Call& call, Store& store, const HostId& host);

} // namespace korvo::host
