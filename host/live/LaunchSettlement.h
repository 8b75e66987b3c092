#pragma once

#include "base/Result.h"
#include "host/request/CommandDetails.h"

namespace korvo {
class Store;
}

// What a client learns of how a start came out: the state of the command that asked for it and, when the agent never got
// to work, the reason.
namespace korvo::host {

struct LiveServices;
struct LiveSession;

// Once the agent is ready, or has ended before that; nothing until then. A first prompt settles the start itself.
Outcome settleLaunchCommand(LiveServices& services, LiveSession& session);

// Within the caller's transaction.
Outcome recordLaunchFailure(Store& store, std::string_view command, const LaunchFailure& failure);

// The last that the agent wrote to standard error, fit to be shown. It can be taken once only, so the session keeps it.
const std::string& agentStderrTail(LiveSession& session);

// Why an agent ended before it was ready, as a person reads it. Empty when nothing is known but that it ended.
std::string launchFailureMessage(const LiveSession& session);

} // namespace korvo::host
