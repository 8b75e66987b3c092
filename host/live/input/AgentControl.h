#pragma once

#include "host/request/Call.h"
#include "host/session/SendCheck.h"

namespace korvo::host {

// Whether an agent may steer another session, by the grants of its own. A person may, and an agent its own session. The
// verdict of a grant that says no is noted down and put into `call.detail`: `GrantInputRequired`, `GrantRefused`.
// `WrongTarget` for a session that doesn't exist.
Outcome checkAgentControlGrant(Call& call, Store& store, const EvaluateGrants& evaluate,
                               const core::SessionTarget& target);

} // namespace korvo::host
