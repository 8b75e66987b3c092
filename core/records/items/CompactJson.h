#pragma once

#include "base/Arena.h"

namespace korvo::core {

// Well-formed JSON without the blanks between its tokens; the same text when it has none. Throws std::bad_alloc when
// the arena is full.
std::string_view compactJson(std::string_view json, Arena& arena);

} // namespace korvo::core
