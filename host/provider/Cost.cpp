/*
 * Turns a price in dollars into millionths: whole numbers by exact integer arithmetic, others
 * through a double that is then rounded.
 */
#include "host/provider/Cost.h"

#include <cmath>

namespace korvo::host {

std::optional<std::uint64_t> costInMicrodollars(const json::Value& dollars)
{
    constexpr std::int64_t million = 1'000'000;
    if (const auto whole = dollars.integer()) {
        std::int64_t microdollars = 0;
        if (*whole < 0 || __builtin_mul_overflow(*whole, million, &microdollars))
            return std::nullopt;
        return static_cast<std::uint64_t>(microdollars);
    }
    if (dollars.kind() != json::Kind::Real)
        return std::nullopt;
    const double microdollars = std::round(dollars.real().value_or(-1) * static_cast<double>(million));
    // The number itself is tested too, since -0.0000001 would round to zero; below 2^63 the cast
    // can't overflow.
    if (!(*dollars.real() >= 0 && microdollars < 0x1p63))
        return std::nullopt;
    return static_cast<std::uint64_t>(microdollars);
}

} // namespace korvo::host
