#pragma once

#include <cstdint>
#include <string>

namespace korvo {

// Lines added and removed, "+12 −3", in the same order also in text that runs from right to left.
std::string diffStat(std::int64_t added, std::int64_t removed);

std::string isolatedLeftToRight(std::string_view text);

} // namespace korvo
