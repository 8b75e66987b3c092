#pragma once

#include "base/Result.h"

#include <string>

namespace korvo::host {

// Whether the JSON schemas that a Codex program wrote into this folder still offer everything that the host sends and
// awaits. `ProviderConformanceFailed` when anything is missing; a file that can't be read is an error of its own.
Outcome checkCodexSchema(const std::string& folder);

} // namespace korvo::host
