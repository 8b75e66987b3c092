#pragma once

#include "host/request/Call.h"

#include <string>

namespace korvo {
class Store;
}

namespace korvo::host {

// What the owner reads when a request waits for their word: one sentence that says what will happen, and on which
// computer. `OwnerProofRequired` for a request that nobody can confirm this way, or why this one is wrong.
Result<std::string> describeForOwner(Call& call, Store& store, const HostId& host);

} // namespace korvo::host
