/*
 * Names the colour themes a terminal can have and the set of colours that each one stands for;
 * `colorsOf` leads from the one to the other.
 */
#pragma once

#include "base/RecordNames.h"

#include <array>
#include <cstdint>

namespace korvo {

enum class TerminalTheme : std::uint8_t { Meadow, Ghostty, CatppuccinMocha, TokyoNight, SolarizedDark, PaperLight };

// Pairs each theme with its text name. A new theme needs a line here as well as in the enum.
constexpr auto names(Enumeration<TerminalTheme>)
{
    return enumeration<TerminalTheme>({{"meadow", TerminalTheme::Meadow},
                                       {"ghostty", TerminalTheme::Ghostty},
                                       {"catppuccinMocha", TerminalTheme::CatppuccinMocha},
                                       {"tokyoNight", TerminalTheme::TokyoNight},
                                       {"solarizedDark", TerminalTheme::SolarizedDark},
                                       {"paperLight", TerminalTheme::PaperLight}});
}

// All colours 0xRRGGBB.
struct TerminalColors {
    std::uint32_t field; // the background
    std::uint32_t ink;
    std::uint32_t muted;
    std::uint32_t selection; // at selectionOpacity
    // Kept apart from the colour because 0xRRGGBB has no room for alpha.
    float selectionOpacity;
    std::uint32_t cursor;
    std::uint32_t link;
    bool isLight;
    std::array<std::uint32_t, 16> ansi;
};

const TerminalColors& colorsOf(TerminalTheme theme);

} // namespace korvo
