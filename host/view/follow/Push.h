#pragma once

#include "host/request/Call.h"

#include <limits>

namespace korvo::host {

// What the host sends a client of its own accord, under the correlation of the request that asked to follow.
struct Push {
    enum class Kind : std::uint8_t { answer = 2, events = 3, notice = 4 }; // as envelopes have them

    Kind kind = Kind::notice;
    Correlation correlation;
    std::string_view payload; // in the arena of whoever asked for it

    // The commit that it tells of. It leaves only when that is on disk.
    std::uint64_t generation = 0;

    // When it became news, in monotonic nanoseconds; 0 for what is old.
    std::int64_t since = 0;
};

// When something that a client follows has more to say: a monotonic time, or one of these.
inline constexpr std::int64_t atOnce = 0;
inline constexpr std::int64_t never = std::numeric_limits<std::int64_t>::max();

} // namespace korvo::host
