#pragma once

#include "base/Random.h"

namespace korvo::host {

class StateFolder;

// Two small records by which copies of a host on several computers settle who serves: "host.copy-conflict" names the
// host that another computer is running; "host.copy-check" says that this copy has yet to ask, or may take over.

enum class TakeOver : bool { refused, allowed };

// `HostCopyConflict`: then `host` is the identifier from the marker, if it has one. With `TakeOver::allowed` the
// owner's approval settles it. `processLock` is as for the relay instance.
Outcome checkHostCopyConflict(const StateFolder& state, TakeOver takeOver, int processLock, RandomSource& random,
                              std::string& host);

// Whether the owner has approved that this very copy takes over.
Result<bool> readTakeOverApproval(const StateFolder& state, int processLock, RandomSource& random);

// Notes that this copy has to ask, unless something is noted already.
Outcome markCopyCheck(const StateFolder& state, RandomSource& random);

} // namespace korvo::host
