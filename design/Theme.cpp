/*
 * Works out the theme's answers that need a lookup or a fallback: what the person chose comes
 * first, then the named theme or the palette, and names that aren't known get a default.
 */
#include "design/Theme.h"

#include <algorithm>

namespace korvo {

Color Theme::ground(Ground role) const
{
    const auto& own = custom().grounds;
    // Roles are replaced one by one; those not in the map keep the named theme's colour.
    const auto found = own.find(role);
    return pick(found == own.end() ? groundOf(name(), role) : found->second);
}

Color Theme::accent() const
{
    return pick(custom().accent.value_or(palette::accent.solid));
}

// The palette's own words fit the palette's accent. On a person's own one they may vanish.
Color Theme::overAccent() const
{
    const Color usual = pick(palette::accent.onSolid);
    if (contrast(usual, accent()) >= 3)
        return usual;
    // Black gives way to white, anything else to black.
    return {usual.rgb == 0 ? 0xFFFFFFu : 0u};
}

int Theme::Times::of(Moment moment) const
{
    const auto motion = motionOf(moment, theme.calm());
    // Adding 0.5 rounds to the nearest millisecond; no motion means 0.
    return motion ? static_cast<int>(motion->seconds * 1000 + 0.5) : 0;
}

Curve Theme::curve(std::string moment) const
{
    const auto motion = motionOf(valueNamed<Moment>(moment).value_or(Moment::State), calm());
    return motion ? motion->curve : Curve::EaseInOut;
}

Color Theme::agent(std::string family, int shade) const
{
    return {agentShade(valueNamed<AgentFamily>(family).value_or(AgentFamily::Other), shade)};
}

} // namespace korvo
