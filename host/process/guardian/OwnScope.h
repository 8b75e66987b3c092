#pragma once

#include "base/Result.h"

#include <string>

namespace korvo::host {

// Asks the user's service manager to move this process, and all that it will start, into a control group of its own:
// what runs in the host's group is ended whenever that service is stopped or updated. `SystemResources`.
Outcome enterOwnScope(const std::string& name, const std::string& bus);

std::string busOfThisUser(); // its address, found by the user's id alone

} // namespace korvo::host
