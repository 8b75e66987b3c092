#pragma once

#include "host/request/Call.h"

namespace korvo::host {

struct SessionSources;

// All sessions of the host, 128 at a time. Clients that keep an overview read them oldest first and say which one they
// hold; `OverviewChanged` when it's another by now. Without that they come newest first. Pages go on behind a session's
// own number, so that sessions which start or end meanwhile move nothing.
//
// With the beginning of a session's id, the one session that it means: `InvalidTarget`, `SessionNotFound`,
// `AmbiguousSession`.
Result<Answer> listSessions(Call& call, const SessionSources& sources);

// A method of which a part isn't in this build refuses that part as if it didn't know the method.
Error refuseUnbuilt(Call& call);

} // namespace korvo::host
