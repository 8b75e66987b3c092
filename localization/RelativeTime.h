#pragma once

#include <cstdint>
#include <string>

namespace korvo {

// How long ago something happened: "just now", "12 min. ago", "yesterday". Times are milliseconds since 1970. What seems to
// lie a little in the future comes from a computer whose clock is a little off.
std::string relativeTime(std::int64_t at, std::int64_t now);

} // namespace korvo
