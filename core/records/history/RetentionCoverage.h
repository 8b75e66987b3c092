#pragma once

#include "core/korvo_core.h"
#include "core/SessionTarget.h"

namespace korvo::core {

// Whether the source's ranges, taken together, hold every event after `after` through `through`. They come in strictly
// rising order, or are `Malformed`. `WrongTarget`, `StorageFailed`.
Result<bool> coversRetention(const SessionTarget& target, std::uint64_t after, std::uint64_t through,
                             const korvo_retention_source& source);

} // namespace korvo::core
