#pragma once

#include "base/Random.h"
#include "base/Secret.h"
#include "core/SessionTarget.h"
#include "host/session/TurnTracker.h"
#include "host/store/StoreKeys.h"

namespace korvo {
class Store;
}

// The turn tracker of a running agent as it lies sealed in `runtime_checkpoints`, for the daemon that takes the agent
// over. The form is that of earlier daemons, too: it only ever grows.
namespace korvo::host {

SecretBytes encodeTurnTracker(const TurnTracker& tracker);
Result<TurnTracker> decodeTurnTracker(std::string_view text); // `CorruptStorage`

// Only within a write transaction.
Outcome writeCheckpointTracker(Store& store, const StoreKeyMaterial& keys, const core::SessionTarget& session,
                               const TurnTracker& tracker, RandomSource& random);

// That of a new agent when nothing was written yet.
Result<TurnTracker> readCheckpointTracker(Store& store, const StoreKeyMaterial& keys,
                                          const core::SessionTarget& session);

} // namespace korvo::host
