#pragma once

#include "base/Result.h"

#include <string>

namespace korvo::host {

// Removes a directory with all that is in it, and writes zeros over its files first. Links are removed, never followed.
// Goes on past what it can't remove, and returns the first error.
Outcome eraseTree(int parent, const std::string& name);

} // namespace korvo::host
