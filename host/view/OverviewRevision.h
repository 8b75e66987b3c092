#pragma once

#include "base/Result.h"

#include <cstdint>

namespace korvo {
class Store;
}

namespace korvo::host {

// Counts the changes that show in lists of sessions, so that a client can tell whether its own is still right. Above 0.
Result<std::int64_t> readOverviewRevision(Store& store);

} // namespace korvo::host
