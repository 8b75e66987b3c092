#pragma once

#include "host/request/Call.h"

namespace korvo::host {

struct SessionSources;

// Everything that a client shows of one session: what it does and waits for, how it was launched and how it ended, what
// can be said to it. With `state_log` instead how it came to that, change by change.
Result<Answer> replySessionStatus(Call& call, const SessionSources& sources);

} // namespace korvo::host
