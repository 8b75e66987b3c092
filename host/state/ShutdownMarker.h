#pragma once

#include "host/state/Lifecycle.h"

namespace korvo::host {

// Proves that "host.sqlite" is the very file that the last stop left: same file, size and times, nothing waiting in a
// log or journal, the same schema, host and run. Only who has the store's key can make one.
using ShutdownMarker = Secret<32>;

// The key for markers, which is there as soon as the store's key is.
Secret<32> shutdownMarkerKey(const StoreKeyMaterial& keys);

// Nothing where there is nothing to prove. No connection to the store may be open in this process.
Result<std::optional<ShutdownMarker>> storeShutdownMarker(int stateFolder, const HostLifecycle& stop,
                                                          const Secret<32>& key);

// Whether the record "host.store-check" has this marker. One that can't be read has none.
bool hasShutdownMarker(int stateFolder, const ShutdownMarker& marker);
Outcome writeShutdownMarker(int stateFolder, const ShutdownMarker& marker, RandomSource& random);

} // namespace korvo::host
