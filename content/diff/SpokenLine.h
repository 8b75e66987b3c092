#pragma once

#include "content/diff/Diff.h"

namespace korvo::content {

// What a screen reader says of a line, instead of its three columns: "Added, line 12: return answer;".
std::string spoken(const DiffLine& line);

} // namespace korvo::content
