#pragma once

#include "core/protocol/Method.h"

namespace korvo::host {

using namespace protocol;

// How far a session is, as far as requests have to wait for it.
struct SessionProgress {
    bool launchUncommitted = false; // nothing of it may be told or touched yet
    bool startUnfinished = false;
    bool hasProcess = false;
    bool stopping = false;
};

// Whether a request of this method to the session should wait. One that comes while the session stops goes on, and its
// handler refuses it.
bool mustWait(Method method, const SessionProgress& session);

} // namespace korvo::host
