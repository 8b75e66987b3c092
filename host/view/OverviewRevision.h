#pragma once

#include "base/Result.h"

#include <cstdint>

namespace korvo::host {

class Store;

// Counts the changes that show in lists of sessions, so that a client can tell whether its own is still right. Above 0.
Result<std::int64_t> readOverviewRevision(Store& store);

} // namespace korvo::host
