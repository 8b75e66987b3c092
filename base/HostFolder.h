#pragma once

#include "base/Result.h"

#include <string>

namespace korvo {

// Where the host of this computer lives unless it is told otherwise, and so where the app looks for it. A folder of an older
// host stays the place as long as it has its database. `HostHomeUnavailable` for an account without a home folder.
Result<std::string> hostFolder();

// The same, with every folder above it made.
Result<std::string> makeHostFolder();

} // namespace korvo
