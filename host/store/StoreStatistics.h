#pragma once

#include <cstdint>

namespace korvo::host {

// What one connection did, for the host's diagnostics.
struct StoreStatistics {
    std::uint64_t rows = 0;
};

} // namespace korvo::host
