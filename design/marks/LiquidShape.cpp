/*
 * Computes the shape between the message box and the orb, and traces its outline. `liquidAt`
 * places the bodies for one moment of the way, `LiquidShape::distance` blends them into one field
 * that is negative inside, and `outlineOf` samples that field on a grid and links the places where
 * its sign changes into rings. No state is kept between calls, so each picture depends on its
 * arguments alone.
 */
#include "design/marks/LiquidShape.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <numbers>
#include <unordered_map>

namespace korvo {
namespace {

constexpr double dotShare = 0.84;

Place between(Place one, Place other, double part)
{
    return {std::lerp(one.x, other.x, part), std::lerp(one.y, other.y, part)};
}

// Always a circle, as wide as the button's shorter side at first. With `shrinks` at 0.5, a button
// of 40 has shrunk to 20 when it has merged.
Body drop(const Body& side, Place into, double merged, double shrinks)
{
    const double width = (1 - shrinks * merged) * std::min(side.width, side.height);
    return {between(side.middle, into, merged), width, width};
}

double distanceTo(const Body& body, Place place)
{
    // The round ends are the shorter side's half. What remains is a core, and the distance to it
    // less this radius is the distance to the edge. For 300 by 40, the core reaches 130 to each
    // side and the ends add 20.
    const double round = std::min(body.width, body.height) / 2;
    const double across = std::max(0.0, std::abs(place.x - body.middle.x) - body.width / 2 + round);
    const double down = std::max(0.0, std::abs(place.y - body.middle.y) - body.height / 2 + round);
    return std::hypot(across, down) - round;
}

} // namespace

Body LiquidEnds::bodyAt(double part) const
{
    // The sizes use the clamped part, since `pow` of a negative base would give NaN. The middle
    // uses the unclamped one and so travels past its end. At 1.1, `over` is 0.14, and a sphere of
    // 200 becomes 228 by 172.
    const double inside = part > 0 ? std::min(part, 1.0) : 0, over = 1.4 * std::abs(part - inside);
    return {between(capsule.middle, sphere.middle, part),
            std::lerp(capsule.width, sphere.width, std::pow(inside, 0.6)) * (1 + over),
            std::lerp(capsule.height, sphere.height, std::pow(inside, 1.4)) * std::max(1 - over, 0.2)};
}

LiquidShape liquidAt(const LiquidEnds& ends, double progress, bool isRising)
{
    const double part = progress > 0 ? std::min(progress, 1.0) : 0;
    // The second body has to lag in both directions. At 0.25 it stands at 0.125 when rising, but
    // at 0.35 when coming back down from 1.
    const double late = isRising ? std::pow(part, 1.5) : 1 - std::pow(1 - part, 1.5);
    // Reaches 1 halfway, from where the drops are left out.
    const double merged = std::pow(std::min(2 * part, 1.0), 1.35);
    // Beyond either end both bodies are the same, so an overshoot moves as one piece.
    const Body lead = ends.bodyAt(progress), trail = progress == part ? ends.bodyAt(late) : lead;

    // `melt` is 0 at both ends and 56 halfway, so box and orb have clean edges at rest. `reveal`
    // stays 0 up to 0.35 and is half at 0.675.
    LiquidShape shape{.bodies = {lead, trail},
                      .melt = std::sin(part * std::numbers::pi) * 56,
                      .dots = dotShare * std::min(lead.width, lead.height),
                      .reveal = std::clamp((part - 0.35) / 0.65, 0.0, 1.0)};
    if (merged < 1 && ends.leading)
        shape.bodies.push_back(drop(*ends.leading, trail.middle, merged, 0.5));
    if (merged < 1 && ends.trailing)
        shape.bodies.push_back(drop(*ends.trailing, trail.middle, merged, 0.6));
    return shape;
}

double LiquidShape::distance(Place place) const
{
    // Needs at least one body.
    double least = distanceTo(bodies.front(), place);
    for (std::size_t index = 1; index < bodies.size(); ++index) {
        const double other = distanceTo(bodies[index], place);
        // Also keeps the division below away from a `melt` of 0.
        if (melt <= 0.5) {
            least = std::min(least, other);
            continue;
        }
        // A smooth minimum. Two bodies that are each 14 away, with a `melt` of 56, give 14 - 56 /
        // 4 = 0: the outline bridges the gap between them.
        const double mix = std::clamp(0.5 + 0.5 * (other - least) / melt, 0.0, 1.0);
        least = std::lerp(other, least, mix) - melt * mix * (1 - mix);
    }
    return least;
}

// The plane is cut into squares. Where the outline enters one it also leaves it, so the pieces join to rings.
std::vector<std::vector<Place>> outlineOf(const LiquidShape& shape, double width, double height, double step)
{
    // Counts corners, not squares, hence the one more. `step` must be above 0.
    const int columns = static_cast<int>(std::ceil(width / step)) + 1, rows = static_cast<int>(std::ceil(height / step)) + 1;
    std::vector<double> far(static_cast<std::size_t>(columns) * rows);
    for (int row = 0; row < rows; ++row)
        for (int column = 0; column < columns; ++column)
            far[row * columns + column] = shape.distance({column * step, row * step});

    struct Crossing {
        Place place;
        // The neighbours along the outline, one from each square that shares this side; -1 is a
        // free place.
        std::array<int, 2> joined{-1, -1};
        bool isSeen = false;
    };
    std::unordered_map<int, Crossing> crossings; // by the side of a square
    const auto cross = [&](int from, int to) {
        // Both squares at a side must arrive at the same name, or the pieces wouldn't join. The
        // lower corner gives it, doubled, plus 1 for a side that runs down.
        const int first = std::min(from, to), second = std::max(from, to), name = 2 * first + (second - first == 1 ? 0 : 1);
        // Where the distance would be 0 on a straight line: 1 and -3 give 0.25. The signs differ,
        // so the divisor is never 0.
        const double part = far[first] / (far[first] - far[second]);
        crossings[name].place = between({first % columns * step, first / columns * step},
                                        {second % columns * step, second / columns * step}, part);
        return name;
    };
    const auto join = [&](int one, int other) {
        auto& joined = crossings[one].joined;
        joined[joined[0] < 0 ? 0 : 1] = other;
    };
    for (int row = 0; row + 1 < rows; ++row)
        for (int column = 0; column + 1 < columns; ++column) {
            const int one = row * columns + column;
            // In order around the square, so that each corner and the next one share a side.
            const std::array corners = {one, one + 1, one + 1 + columns, one + columns};
            std::array<int, 4> cut;
            int cuts = 0;
            for (int corner = 0; corner < 4; ++corner) {
                const int from = corners[corner], to = corners[(corner + 1) % 4];
                if ((far[from] < 0) != (far[to] < 0))
                    cut[cuts++] = cross(from, to);
            }
            // Going once around, the sign changes an even number of times, so the cuts pair up:
            // none, one pair or two.
            for (int pair = 0; pair + 1 < cuts; pair += 2)
                join(cut[pair], cut[pair + 1]), join(cut[pair + 1], cut[pair]);
        }

    std::vector<std::vector<Place>> rings;
    for (const auto& [start, first] : crossings) {
        if (first.isSeen)
            continue;
        std::vector<Place> ring;
        for (int name = start; name >= 0;) {
            // `at` inserts nothing, which matters because the outer loop is still walking over
            // this map.
            Crossing& crossing = crossings.at(name);
            crossing.isSeen = true;
            ring.push_back(crossing.place);
            // Ends when both neighbours have been visited, which on a closed line means being back
            // at the start.
            const auto next = std::ranges::find_if(crossing.joined, [&](int other) { return other >= 0 && !crossings.at(other).isSeen; });
            name = next == crossing.joined.end() ? -1 : *next;
        }
        // Fewer than three points enclose no area.
        if (ring.size() > 2)
            rings.push_back(std::move(ring));
    }
    return rings;
}

} // namespace korvo
