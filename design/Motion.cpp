/*
 * Looks up the curve and length of a moment in a table, with a second entry for people who want
 * less motion, and staggers rows that arrive together.
 */
#include "design/Motion.h"

#include <algorithm>

namespace korvo {
namespace {

using enum Curve;

struct Timing {
    Motion full;
    // Empty where the moment isn't shown by motion at all, as with Pulse.
    std::optional<Motion> less;
};

// In the order of the moments.
constexpr Timing timings[] = {
    {{Snappy, 0.22}, Motion{EaseInOut, 0.15}},  // State
    {{Snappy, 0.16}, Motion{EaseOut, 0.10}},    // Count
    {{Snappy, 0.22}, Motion{EaseInOut, 0.15}},  // List
    {{Snappy, 0.16}, Motion{EaseInOut, 0.15}},  // OverlayIn
    {{EaseOut, 0.10}, Motion{EaseOut, 0.10}},   // OverlayOut
    {{Smooth, 0.32}, Motion{EaseInOut, 0.15}},  // Unfold
    {{Bouncy, 0.16}, Motion{EaseOut, 0.10}},    // Press
    {{Bouncy, 0.32}, Motion{EaseInOut, 0.15}},  // Land
    {{Snappy, 0.22}, Motion{EaseInOut, 0.15}},  // Layout
    {{EaseOut, 0.10}, Motion{EaseOut, 0.10}},   // Leave
    {{EaseOut, 0.16}, Motion{EaseOut, 0.10}},   // Focus
    {{Snappy, 0.16}, Motion{EaseOut, 0.10}},    // Snap
    {{Snappy, 0.16}, Motion{EaseInOut, 0.15}},  // Arrive
    {{Snappy, 0.16}, Motion{EaseOut, 0.10}},    // Lift
    {{Snappy, 0.22}, Motion{EaseInOut, 0.15}},  // Settle
    {{EaseInOut, 0.22}, std::nullopt},          // Pulse
    {{EaseOut, 0.10}, Motion{EaseOut, 0.10}},   // Hover
    {{Snappy, 0.16}, Motion{EaseOut, 0.10}},    // Select
};
// Catches a missing or surplus row, but not two that changed places: the order has to be kept by
// hand.
static_assert(std::size(timings) == names(Enumeration<Moment>()).size());

} // namespace

std::optional<Motion> motionOf(Moment moment, bool less)
{
    // The moment's value is the row's index.
    const Timing& timing = timings[static_cast<std::size_t>(moment)];
    return less ? timing.less : timing.full;
}

double arrivalDelay(int index, bool less)
{
    // Row 3 waits 0.075 seconds; from row 6 on each waits 0.15, and a negative index doesn't wait.
    return less ? 0 : std::clamp(index, 0, 6) * 0.025;
}

} // namespace korvo
