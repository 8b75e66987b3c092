#pragma once

#include "base/RecordNames.h"

#include <array>
#include <cstdint>
#include <optional>
#include <vector>

// The voice orb: a disc of small dots, lit like a sphere from the upper left. What each dot looks like follows from the mood
// and the moment alone.
namespace korvo {

enum class OrbMood : std::uint8_t { Idle, Listening, Thinking, Speaking, Resting };

constexpr auto names(Enumeration<OrbMood>)
{
    return enumeration<OrbMood>({{"idle", OrbMood::Idle},
                                 {"listening", OrbMood::Listening},
                                 {"thinking", OrbMood::Thinking},
                                 {"speaking", OrbMood::Speaking},
                                 {"resting", OrbMood::Resting}});
}

struct OrbDot {
    int column;
    int row;
    double across; // from the middle, in radii of the disc
    double down;
    double radius;
    double angle;
    double seed;  // the same for columns equally far from the middle one
    double light; // of the sphere, 0 to 0.5
    std::optional<double> sweep; // on the rim: how far around it stands, clockwise from the top, 0 to 1
};

const std::vector<OrbDot>& orbDots(int count); // for an odd number of dots in a row
int orbDotsFor(double side);                   // how many fit a disc of that size

struct OrbMoment {
    double time = 0; // seconds
    OrbMood mood = OrbMood::Idle;
    OrbMood before = OrbMood::Idle;
    double blend = 1; // how far it has come from the mood before
    std::optional<double> voice; // how loud the person or the agent is, 0 to 1; nothing: as if somebody spoke
    bool isHovered = false;
};

struct OrbLook {
    double size;  // of a dot's usual side
    double light; // 0 to 1, drawn in six levels
};

OrbLook lookOf(const OrbDot& dot, const OrbMoment& moment);

inline constexpr int orbLevels = 6;
int orbLevel(double light);
std::array<std::uint32_t, orbLevels> orbColors(bool isDark, bool wantsContrast); // the weakest first

} // namespace korvo
