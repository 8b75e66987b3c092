/*
 * Mixes colours channel by channel, lays a see-through colour on a ground, and weighs how bright a
 * colour is to the eye.
 */
#include "design/Color.h"

#include <algorithm>
#include <cmath>

namespace korvo {
namespace {

double channel(Color color, int shift)
{
    return (color.rgb >> shift) & 0xFF;
}

double luminance(Color color)
{
    // The weights below apply to light, not to stored values, so sRGB's curve is undone first.
    const auto linear = [](double value) {
        value /= 255;
        return value <= 0.03928 ? value / 12.92 : std::pow((value + 0.055) / 1.055, 2.4);
    };
    return 0.2126 * linear(channel(color, 16)) + 0.7152 * linear(channel(color, 8)) + 0.0722 * linear(channel(color, 0));
}

} // namespace

Color mix(Color one, Color other, double part)
{
    // Beyond 0 to 1 a channel could leave its eight bits and spill into its neighbours.
    part = std::clamp(part, 0.0, 1.0);
    std::uint32_t rgb = 0;
    for (const int shift : {16, 8, 0})
        rgb |= static_cast<std::uint32_t>(std::lround(std::lerp(channel(one, shift), channel(other, shift), part)))
               << shift;
    return {rgb, std::lerp(one.opacity, other.opacity, part)};
}

Color over(Color top, Color ground)
{
    // The ground counts as opaque: black at 0.25 on white gives 191 in each channel, 0xBFBFBF.
    return {mix(ground, top, top.opacity).rgb, 1};
}

double contrast(Color one, Color other)
{
    const auto [darker, lighter] = std::minmax(luminance(one), luminance(other));
    return (lighter + 0.05) / (darker + 0.05);
}

} // namespace korvo
