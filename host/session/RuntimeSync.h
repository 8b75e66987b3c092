#pragma once

#include "base/Result.h"

#include <cstdint>

namespace korvo {
class Store;
}

namespace korvo::host {

struct SessionSlot;

// Brings the store in line when the agent's program changed state: its budget hold, the messages that were held for it
// (with `release`, if it can take them now) and the age of its identities. Only within a write transaction.
Outcome syncSessionRuntimeState(Store& store, SessionSlot& slot, bool release, std::int64_t monotonicNow);

// Once at every start of the daemon: what agents said to the last one is then known to be of an earlier time.
// `CorruptStorage` when the count is missing or full.
Outcome bumpProviderAuthorityEpoch(Store& store);

// How often that was; guardians obey the daemon with the highest one.
Result<std::uint64_t> readProviderAuthorityEpoch(Store& store);

} // namespace korvo::host
