#pragma once

#include "base/Result.h"

#include <cstdint>

namespace korvo {
class Store;
}

namespace korvo::host {

// From this many changed rows on, one pass wasn't enough.
inline constexpr std::int64_t pruningBatch = 256;

// Keeps the journal of commands short, one bounded step at a time: fails tasks that can never be sent any more, and
// forgets the oldest finished commands, but none of the latest 4,096 and none that anything still refers to. The number
// of rows changed; `now` is in seconds since 1970.
Result<std::int64_t> pruneCommands(Store& store, std::int64_t now);

} // namespace korvo::host
