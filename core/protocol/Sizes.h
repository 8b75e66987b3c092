#pragma once

#include <cstddef>

// The most bytes that a request and its reply may have.
namespace korvo::protocol {

inline constexpr std::size_t largestRequest = 2'097'152;
inline constexpr std::size_t largestReply = 2'101'248;

} // namespace korvo::protocol
