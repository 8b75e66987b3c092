#pragma once

#include "core/SessionTarget.h"
#include "core/protocol/SessionReference.h"
#include "host/request/Call.h"

namespace korvo {
class Store;
}

namespace korvo::host {

// The session that a request names. `InvalidTarget` when it names none or in no valid way, `WrongHost`,
// `SessionNotFound`. `WrongTarget` when the session has started anew since the client last saw it: then `call.detail`
// names its present run.
Result<core::SessionTarget> checkSessionTarget(Call& call, Store& store, const HostId& host);

// The same for a session that the request names in another member.
Result<core::SessionTarget> checkSessionTarget(Call& call, const std::optional<SessionReference>& named, Store& store,
                                               const HostId& host);

} // namespace korvo::host
