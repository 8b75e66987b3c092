#pragma once

#include "base/Identifier.h"

#include <optional>
#include <string>

// A reset of the host leaves a numbered folder "reset-N" with what was there before, and in it the identifier of the
// host that it replaced.
namespace korvo::host {

// The greatest N, or nothing where no host was reset.
std::optional<std::uint64_t> findLatestReset(const std::string& folder);

// Nothing when that reset names no host. A file that others could have written is `UnsafeStateFile`.
Result<std::optional<HostId>> readReplacedHost(int stateFolder, std::uint64_t reset);

} // namespace korvo::host
