#pragma once

#include "base/Result.h"

#include <string_view>

namespace korvo::core {

// Does a session take typed input now? By the names that the host reports; an empty phase is none. A terminal does
// while it runs, an agent once it has finished its turn. `InvalidArgument` for a name that isn't one.
Result<bool> inputAvailable(std::string_view provider, std::string_view state, std::string_view phase);

} // namespace korvo::core
