#pragma once

#include "base/Result.h"

#include <string>

namespace korvo {
class Store;
}

// What the owner has decided about this computer as a whole. It outlives a restart.
namespace korvo::host {

// As its owner calls it, or as the system does.
Result<std::string> readComputerName(Store& store);
Outcome writeComputerName(Store& store, std::string_view name);

// No session begins or goes on while the host is paused; those that run aren't touched.
Result<bool> isHostPaused(Store& store);
Outcome writeHostPaused(Store& store, bool isPaused);

} // namespace korvo::host
