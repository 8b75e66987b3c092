#pragma once

#include "base/RecordNames.h"

#include <cstdint>
#include <optional>

namespace korvo {

enum class Curve : std::uint8_t { Bouncy, Snappy, Smooth, EaseOut, EaseInOut };

constexpr auto names(Enumeration<Curve>)
{
    return enumeration<Curve>({{"bouncy", Curve::Bouncy},
                               {"snappy", Curve::Snappy},
                               {"smooth", Curve::Smooth},
                               {"easeOut", Curve::EaseOut},
                               {"easeInOut", Curve::EaseInOut}});
}

// How something changes: along which curve (the first three are springs) and for how long.
struct Motion {
    Curve curve;
    double seconds;

    bool operator==(const Motion&) const = default;
};

// All that moves takes its time from one of these moments.
enum class Moment : std::uint8_t {
    State,      // something is now something else
    Count,      // a number
    List,       // rows come, go and change places
    OverlayIn,  // what lies over the window
    OverlayOut,
    Unfold,     // more of the same thing is shown
    Press,
    Land,       // arrives where it was thrown
    Layout,
    Leave,
    Focus,
    Snap,
    Arrive,
    Lift,       // is taken up to be dragged
    Settle,     // and comes to lie
    Pulse,
    Hover,
    Select,
};

constexpr auto names(Enumeration<Moment>)
{
    using enum Moment;
    return enumeration<Moment>({{"state", State},         {"count", Count},           {"list", List},
                                {"overlayIn", OverlayIn}, {"overlayOut", OverlayOut}, {"unfold", Unfold},
                                {"press", Press},         {"land", Land},             {"layout", Layout},
                                {"leave", Leave},         {"focus", Focus},           {"snap", Snap},
                                {"arrive", Arrive},       {"lift", Lift},             {"settle", Settle},
                                {"pulse", Pulse},         {"hover", Hover},           {"select", Select}});
}

// With less motion, a moment is told by a short fade. Nothing: it isn't told by motion at all.
std::optional<Motion> motionOf(Moment moment, bool less);

// Rows that arrive together do so one after the other, but nobody waits for the last ones.
double arrivalDelay(int index, bool less); // seconds

} // namespace korvo
