#pragma once

#include "host/request/Call.h"
#include "host/request/figures/ServiceFigures.h"
#include "host/state/RunDiagnostics.h"

#include <functional>

namespace korvo {
class Store;
}

namespace korvo::host {

class RequestFigures;

// What `stats` tells of. All of it is read when the request comes, on the event loop's thread.
struct StatsSources {
    const RequestFigures& requests;
    const ServiceFigures& services;
    Store& store;               // the event loop's
    std::string stateDirectory;
    std::int64_t started = 0;   // monotonic nanoseconds
    std::optional<CrashRecord> lastCrash;
    std::function<ConnectionFigures()> connections;
    std::function<std::uint64_t()> loopPasses;
};

// How the host is doing: its process, connections, sessions, store and latencies.
Result<Answer> replyStats(Call& call, const StatsSources& host);

} // namespace korvo::host
