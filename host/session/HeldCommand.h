#pragma once

#include "base/Result.h"
#include "host/request/RemoteDevice.h"

namespace korvo {
class Store;
}

namespace korvo::host {

// A command that was accepted and waits to be run. Meanwhile the owner can take back what allowed it.
struct HeldCommand {
    std::string id;
    std::optional<RemoteDevice> issuer = {}; // none for a program on this computer
    std::string workspaceKey = {};           // the entry in `meta` that was made for it, if any
    bool isWithdrawn = false;
};

// To be asked just before the command runs: `PermissionDenied` when it may not any more. Then it has to be failed.
Outcome recheckHeldCommand(Store& store, const HeldCommand& command);

// Stores that the command wasn't carried out, and forgets what was kept for it: both or neither.
Outcome failHeldCommand(Store& store, const HeldCommand& command);

} // namespace korvo::host
