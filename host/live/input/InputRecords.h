#pragma once

#include "host/live/InputDelivery.h"

namespace korvo {
class Store;
}

// What is written down before an agent is told something, so that after a crash nobody takes it for undone.
namespace korvo::host {

// The command, and with it: the agent's request as one whose answer may have gone out, the message's files, the switch
// of the permission mode or the changed setting. Only within the write transaction that the input waits for. When it
// was for nothing, because another answer came first, this fails with `ApprovalAlreadyHandled`.
Outcome recordInput(Store& store, const NewCommand& command, const InputDelivery& delivery);

} // namespace korvo::host
