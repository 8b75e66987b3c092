#pragma once

#include "core/SessionTarget.h"

#include <functional>

namespace korvo::core {

// Events that a host said it no longer has: those after `after` through `through`.
struct RetentionRange {
    SessionTarget target;
    std::uint64_t after = 0;
    std::uint64_t through = 0;
};

// Gives one range after the other, and none after the last.
using RetentionSource = std::function<Result<std::optional<RetentionRange>>()>;

// Whether the source's ranges, taken together, hold every event after `after` through `through`. They come in strictly
// rising order, or are `Malformed`. `WrongTarget`, or what the source fails with.
Result<bool> coversRetention(const SessionTarget& target, std::uint64_t after, std::uint64_t through,
                             const RetentionSource& next);

} // namespace korvo::core
