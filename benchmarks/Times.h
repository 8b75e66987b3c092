#pragma once

#include <cstddef>
#include <cstdint>
#include <vector>

namespace korvo {

// How long each of many operations took, in nanoseconds.
using Times = std::vector<std::int64_t>;

// The time that this part of them (0.5: the median) didn't exceed. 0 without any.
inline std::int64_t microsecondsAt(const Times& sorted, double part)
{
    if (sorted.empty())
        return 0;
    return sorted[static_cast<std::size_t>(part * static_cast<double>(sorted.size() - 1))] / 1000;
}

} // namespace korvo
