#pragma once

#include <cstdint>

namespace korvo {

// An sRGB colour, 0xRRGGBB, and how much of the ground behind it stays hidden.
struct Color {
    std::uint32_t rgb = 0;
    double opacity = 1;

    bool operator==(const Color&) const = default;
};

constexpr Color faint(Color color, double opacity)
{
    return {color.rgb, opacity};
}

Color mix(Color one, Color other, double part); // `part` of the other, from 0 to 1

// What one sees of a colour that lies on another.
Color over(Color top, Color ground);

// How well one can be read on the other: 1 (not at all) to 21. Words need 4.5, large signs 3.
double contrast(Color one, Color other);

} // namespace korvo
