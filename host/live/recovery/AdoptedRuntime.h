#pragma once

#include "host/live/LiveSession.h"

namespace korvo::host {

struct LiveServices;

// A run as the store remembers it, for an agent that an earlier daemon has followed.
struct StoredRuntime {
    std::unique_ptr<LiveSession> session; // all but its process and its connection

    // How much of the output on its socket is stored already; none when nobody can know.
    std::optional<std::int64_t> position;
    std::string begun; // of a line that its socket couldn't hold
};

// `UnsafeAdoption` when the agent wasn't ready for its first prompt yet, `CorruptStorage` and others when what is stored
// of it doesn't fit together. Such an agent can't be understood any more, and has to end.
Result<StoredRuntime> adoptProviderRuntime(const LiveServices& services, const core::SessionTarget& target);

} // namespace korvo::host
