#pragma once

#include "host/request/Command.h"

namespace korvo::protocol {
struct HostRequest;
}

namespace korvo::host {

// Tells commands apart: equal for the same request sent again, whatever its own id, and different for any other. A
// message with attachments counts by its text and the files themselves. `InvalidTarget`, `WrongHost`, `AssetLimit` or
// what is wrong with an attachment.
Result<CommandDigest> digestOf(const HostRequest& request, Store& store, const HostId& host);

} // namespace korvo::host
