/*
 * Lays out the orb's dots and says how large and bright each is at a given time. `orbDotsFor`
 * picks the number across, `orbDots` supplies the grid, `lookOf` turns a dot and a moment into
 * size and light, and `orbLevel` reduces the light to a step, for which `orbColors` has the
 * colour. Apart from the grids, which are kept per thread, results follow from the arguments
 * alone.
 */
#include "design/marks/OrbDots.h"

#include "design/Palette.h"

#include <algorithm>
#include <cmath>
#include <map>
#include <numbers>

namespace korvo {
namespace {

constexpr double pi = std::numbers::pi;

std::vector<OrbDot> makeDots(int count)
{
    // The extra 0.35 lets in dots just past the circle. With 9 across the edge is 4.35, so an
    // offset of 3 and 3 is in (4.24), 4 and 2 is out (4.47).
    const double middle = (count - 1) / 2.0, edge = middle + 0.35;
    const auto isInside = [&](int row, int column) {
        return std::pow(row - middle, 2) + std::pow(column - middle, 2) <= edge * edge;
    };
    const double length = std::hypot(0.42, 0.5, 0.76); // of the light's direction
    std::vector<OrbDot> dots;
    for (int row = 0; row < count; ++row)
        for (int column = 0; column < count; ++column) {
            if (!isInside(row, column))
                continue;
            const double across = (column - middle) / edge, down = (row - middle) / edge, radius = std::hypot(across, down);
            // Treats the disc as the front of a ball, for the shading.
            const double height = std::sqrt(std::max(0.0, 1 - radius * radius));
            const bool isRim = !(isInside(row - 1, column) && isInside(row + 1, column) && isInside(row, column - 1) &&
                                 isInside(row, column + 1));
            // The seed depends on the distance from the middle column, so columns mirror each
            // other. The light comes from the upper left and ends at 0.5. `sweep` turns the angle
            // so that 0 is at the top and it grows clockwise to below 1.
            dots.push_back({
                .column = column,
                .row = row,
                .across = across,
                .down = down,
                .radius = radius,
                .angle = std::atan2(down, across),
                .seed = (std::abs(column - static_cast<int>(middle)) + 1) * 7919 % 97 / 97.0,
                .light = 0.5 * std::max(0.0, (0.76 * height - 0.42 * across - 0.5 * down) / length),
                .sweep = isRim ? std::optional(std::fmod(std::atan2(across, -down) + 2 * pi, 2 * pi) / (2 * pi)) : std::nullopt,
            });
        }
    return dots;
}

double voiceAt(OrbMood mood, const OrbMoment& moment)
{
    const double t = moment.time;
    if (mood == OrbMood::Listening)
        return std::clamp(moment.voice.value_or(0.45 + 0.15 * std::sin(2.1 * t)), 0.0, 1.0);
    if (mood == OrbMood::Speaking)
        return std::clamp(moment.voice.value_or(0.55 + 0.3 * (0.5 + 0.5 * std::sin(3.3 * t)) * (0.5 + 0.5 * std::sin(1.7 * t + 1))),
                          0.0, 1.0);
    return 0;
}

double positive(double value, int power)
{
    // An even power would turn negative values positive and, for instance, light a second beam
    // opposite the first when thinking.
    return value > 0 ? std::pow(value, power) : 0;
}

OrbLook lookIn(OrbMood mood, const OrbDot& dot, const OrbMoment& moment)
{
    const double t = moment.time, voice = voiceAt(mood, moment);
    switch (mood) {
    case OrbMood::Idle: return {0.92, dot.light + 0.05 * std::sin(1.8 * dot.down + 2.6 * dot.across + 1.1 * t)};
    case OrbMood::Listening: { // rings travel outwards, faster and brighter with the voice
        const double ring = (0.5 + 0.5 * voice) * positive(std::cos(7 * dot.radius - t * (3 * voice + 3.4)), 2);
        return {0.84 + 0.22 * ring, 0.35 * dot.light + ring};
    }
    case OrbMood::Thinking: { // a light sweeps around, with a dimmer tail
        // The head is where the angle equals 2.4 t; the tail's peak trails it by 0.55 radians.
        const double head = positive(std::cos(dot.angle - 2.4 * t), 10), tail = positive(std::cos(dot.angle - 2.4 * t + 0.55), 6);
        return {0.86 + 0.16 * head, 0.4 * dot.light + 0.95 * head + 0.4 * tail};
    }
    case OrbMood::Speaking: { // columns light up from the middle, each with its own rhythm
        const double beat = 0.5 + 0.5 * std::sin(6.3 * dot.seed + t * (3 * dot.seed + 4));
        // Even without a voice the columns reach 0.2 from the middle. Light falls from 1 there to
        // 0.7 at the column's end.
        const double high = 0.2 + 0.8 * voice * (0.55 + 0.45 * beat), away = std::abs(dot.down);
        return away <= high ? OrbLook{1, 0.7 + 0.3 * (1 - away / std::max(high, 0.01))} : OrbLook{0.72, 0.06};
    }
    case OrbMood::Resting: break;
    }
    // The cap of 0.22 keeps resting dots at level 1 or below, before hovering adds to it.
    return {0.8, std::min(0.1 * dot.light + 0.02 + 0.06 * std::sin(0.8 * t - 5 * dot.radius), 0.22)};
}

} // namespace

const std::vector<OrbDot>& orbDots(int count)
{
    // One store per thread needs no lock. Map entries don't move when others are added, so a
    // returned reference stays good for as long as its thread runs.
    static thread_local std::map<int, std::vector<OrbDot>> known;
    auto& dots = known[count];
    if (dots.empty())
        dots = makeDots(count);
    return dots;
}

int orbDotsFor(double side)
{
    // `| 1` makes the number odd, so that one dot sits exactly in the middle: 120 gives 11.67,
    // then 12, then 13.
    return std::clamp(static_cast<int>(std::lround(side / 18 + 5)) | 1, 9, 19);
}

OrbLook lookOf(const OrbDot& dot, const OrbMoment& moment)
{
    OrbLook look = lookIn(moment.mood, dot, moment);
    // The earlier mood is worked out only while a change is under way. Both looks use the same
    // time, and a blend of 1 is wholly the new mood.
    if (moment.blend < 1 && moment.before != moment.mood) {
        const OrbLook before = lookIn(moment.before, dot, moment);
        look = {std::lerp(before.size, look.size, moment.blend), std::lerp(before.light, look.light, moment.blend)};
    }
    // Added after blending, so hovering brightens all moods alike. The sum may pass 1; `orbLevel`
    // clamps it.
    look.light += moment.isHovered ? 0.1 : 0;
    return look;
}

int orbLevel(double light)
{
    // Gives 0 to 5: a light of 0.22 becomes 1.1 and so level 1.
    return static_cast<int>(std::lround(5 * std::clamp(light, 0.0, 1.0)));
}

std::array<std::uint32_t, orbLevels> orbColors(bool isDark, bool wantsContrast)
{
    // Indexed by dark, then by contrast, then by level. More contrast raises the lower levels,
    // while the last is the full accent in all four rows.
    constexpr double parts[2][2][orbLevels] = {{{0.24, 0.38, 0.53, 0.70, 0.86, 1}, {0.30, 0.44, 0.58, 0.74, 0.88, 1}},
                                               {{0.24, 0.36, 0.50, 0.66, 0.83, 1}, {0.27, 0.40, 0.55, 0.70, 0.85, 1}}};
    const Pair accent = palette::accent.solid;
    const Color ground{isDark ? 0u : 0xFFFFFFu}, light{isDark ? accent.dark : accent.light};
    std::array<std::uint32_t, orbLevels> colors{};
    for (int level = 0; level < orbLevels; ++level)
        colors[level] = mix(ground, light, parts[isDark][wantsContrast][level]).rgb;
    return colors;
}

} // namespace korvo
