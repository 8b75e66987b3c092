#pragma once

#include <optional>
#include <vector>

// The message box melts into the voice orb: what it looks like between them.
namespace korvo {

struct Place {
    double x = 0;
    double y = 0;

    bool operator==(const Place&) const = default;
};

// A body with round ends, by its middle.
struct Body {
    Place middle;
    double width = 0;
    double height = 0;

    bool operator==(const Body&) const = default;
};

struct LiquidEnds {
    Body capsule;
    Body sphere;
    std::optional<Body> leading; // the round buttons beside the box are drawn in
    std::optional<Body> trailing;

    // From 0, the capsule, to 1, the sphere. What goes beyond, as a spring does, makes it wide and flat.
    Body bodyAt(double part) const;
};

struct LiquidShape {
    std::vector<Body> bodies; // the one that leads, the one that lags behind, and the drops
    double melt;              // how far they flow together
    double dots;              // side of the square that the orb's dots take, in the middle of the first body
    double reveal;            // how far the orb can be seen, 0 to 1

    double distance(Place place) const; // to the outline; below 0 inside
};

LiquidShape liquidAt(const LiquidEnds& ends, double progress, bool isRising);

// Closed lines around all of it, inside 0, 0 and width, height, with a point every `step`.
std::vector<std::vector<Place>> outlineOf(const LiquidShape& shape, double width, double height, double step);

} // namespace korvo
