#pragma once

#include "base/Arena.h"

#include <string_view>

namespace korvo::host {

// JavaScript agents cut texts wherever they like, also in the middle of an emoji, and write the half that is left as an
// escape that stands for nothing. This gives the same JSON with U+FFFD in its place, and the text itself when there is no
// such half.
Result<std::string_view> replaceHalfCharacters(std::string_view json, Arena& arena);

// Of an escape such as "\ud83d": the first and the second half of a character beyond 16 bits.
bool isFirstHalf(std::string_view escape);
bool isSecondHalf(std::string_view escape);

inline constexpr std::string_view replacedHalf = "\\ufffd"; // as long as what it replaces

} // namespace korvo::host
