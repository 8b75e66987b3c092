#pragma once

#include "base/RecordNames.h"
#include "design/Color.h"

#include <array>

// The raw colours. Views never name one of these; they ask `Theme` for what it is for.
namespace korvo {

struct Pair {
    std::uint32_t light;
    std::uint32_t dark;

    bool operator==(const Pair&) const = default;
};

// What a named theme changes: grounds and the text on them. Accent, poppy and danger are the same in all of them.
enum class Ground : std::uint8_t {
    Canvas,
    Surface,
    Ink,
    Muted,
    Border,
    GroupedPage,
    GroupedRow,
    GroupedRowRaised,
    Sidebar,
    SidebarRaised,
    SidebarSelected,
};
using Grounds = std::array<Pair, 11>;

enum class AppTheme : std::uint8_t { Hills, LandsEnd, DoloresPark, BakerBeach };

constexpr auto names(Enumeration<AppTheme>)
{
    return enumeration<AppTheme>({{"hills", AppTheme::Hills},
                                  {"landsEnd", AppTheme::LandsEnd},
                                  {"doloresPark", AppTheme::DoloresPark},
                                  {"bakerBeach", AppTheme::BakerBeach}});
}

// Five colours that belong together.
struct Ladder {
    Pair solid;
    Pair onSolid;
    Pair container;
    Pair onContainer;
    Pair border;
};

namespace palette {

// clang-format off
inline constexpr std::array<Grounds, 4> grounds = {{
    // canvas                surface               ink                   muted                 border                groupedPage
    // groupedRow            groupedRowRaised      sidebar               sidebarRaised         sidebarSelected
    {{{0xFFFFFF, 0x000000}, {0xF4F5F0, 0x151714}, {0x1D1D1F, 0xF4F5F0}, {0x6B6E66, 0x8F9289}, {0xD6D8D0, 0x34372F}, {0xF4F5F0, 0x000000},
      {0xFFFFFF, 0x1C1E1A}, {0xFFFFFF, 0x2A2C27}, {0xF2F4F9, 0x0D1322}, {0xFFFFFF, 0x161E31}, {0xE4E9F3, 0x1D2842}}},
    {{{0xF7F8F7, 0x0B0D0D}, {0xECEEED, 0x171A1A}, {0x1C2121, 0xEEF1F0}, {0x5D6563, 0x8E9694}, {0xD3D8D6, 0x323837}, {0xECEEED, 0x0B0D0D},
      {0xFBFCFB, 0x1B1F1F}, {0xFFFFFF, 0x272C2C}, {0xECEEED, 0x111515}, {0xF7F8F7, 0x1C2121}, {0xE7EAE9, 0x252B2B}}},
    {{{0xFFFDF8, 0x0D0B08}, {0xF5F0E4, 0x1B1813}, {0x2B2620, 0xF5F0E4}, {0x685F50, 0x9A9182}, {0xDED6C5, 0x3A352C}, {0xF5F0E4, 0x0D0B08},
      {0xFFFDF8, 0x211D17}, {0xFFFDF8, 0x2E2920}, {0xF5F0E4, 0x15120E}, {0xFFFDF8, 0x211D17}, {0xEFE9DC, 0x2B261E}}},
    {{{0xFBF9F4, 0x0A0E12}, {0xEFEADF, 0x141A20}, {0x22201B, 0xEEF2F4}, {0x65605A, 0x8D98A2}, {0xDAD3C4, 0x2E3842}, {0xEFEADF, 0x0A0E12},
      {0xFFFFFF, 0x18202A}, {0xFFFFFF, 0x243040}, {0xEFEADF, 0x0F151B}, {0xFBF9F4, 0x18202A}, {0xEDE8DE, 0x212B37}}},
}};
// clang-format on

inline constexpr Ladder accent = {{0x566F2A, 0xA9B356}, {0xFFFFFF, 0x000000}, {0xE9EED9, 0x1E2711},
                                  {0x3F5A17, 0xC0CB6A}, {0x8AA05A, 0x6F7A3A}};
inline constexpr Ladder poppy = {{0xD99A32, 0xD99A32}, {0x1D1D1F, 0x1D1D1F}, {0xF8ECD6, 0x2F2414},
                                 {0x6E4B0F, 0xE9B75E}, {0xD99A32, 0xA87424}};
inline constexpr Ladder danger = {{0xB3261E, 0xD2392C}, {0xFFFFFF, 0xFFFFFF}, {0xFBE8E5, 0x34120F},
                                  {0x8C1D17, 0xFF8A7C}, {0xD9645C, 0xB8483C}};
inline constexpr Pair warningWords = {0x8A5F14, 0xD99A32};
inline constexpr Pair dangerWords = {0xB3261E, 0xFF6B5A};
inline constexpr Pair sage = {0x5F7F63, 0x5F7F63};
inline constexpr Pair selection = {0x4A6024, 0x566F2A};
inline constexpr Pair selectionWithContrast = {0x36461A, 0x4A6024};

inline constexpr Pair codeKeyword = {0x566F2A, 0xA9B356};
inline constexpr Pair codeString = {0x8A5F14, 0xD99A32};
inline constexpr Pair codeNumber = {0x9A4A2C, 0xE3916B};
inline constexpr Pair codeAdded = {0x3F5A17, 0xC0CB6A};
inline constexpr Pair codeAddedBackground = {0xE9EED9, 0x1E2711};
inline constexpr Pair codeRemoved = {0xB3261E, 0xFF8A7C};
inline constexpr Pair codeRemovedBackground = {0xFBE8E5, 0x34120F};
inline constexpr Pair codeHunkBackground = {0xECEEE6, 0x20231E};
inline constexpr Pair codeGround = {0xEEF0E9, 0x232520};

// The greens of the meadow, darkest first.
inline constexpr std::array<std::uint32_t, 7> field = {0x24360C, 0x3F5A17, 0x566F2A, 0x8AA05A, 0xA9B356, 0xC0CB6A, 0xE2E7A4};

} // namespace palette

constexpr Pair groundOf(AppTheme theme, Ground ground)
{
    return palette::grounds[static_cast<std::size_t>(theme)][static_cast<std::size_t>(ground)];
}

// The kinds of agents that have a sign of their own, and four shades for each, so that sessions can be told apart.
enum class AgentFamily : std::uint8_t { Claude, Codex, OpenCode, Antigravity, Other };

constexpr auto names(Enumeration<AgentFamily>)
{
    return enumeration<AgentFamily>({{"claude", AgentFamily::Claude},
                                     {"codex", AgentFamily::Codex},
                                     {"opencode", AgentFamily::OpenCode},
                                     {"antigravity", AgentFamily::Antigravity},
                                     {"other", AgentFamily::Other}});
}

constexpr std::uint32_t agentShade(AgentFamily family, int shade)
{
    constexpr std::uint32_t shades[][4] = {{0xC4623F, 0x9E4A2C, 0xCF7350, 0x7F3A22},
                                           {0x5458C4, 0x3C3FA0, 0x7275D4, 0x2C2F80},
                                           {0x2F7D8A, 0x24626D, 0x4A93A0, 0x1B4D56},
                                           {0x7C52C4, 0x623BA6, 0x9570D6, 0x4A2B82},
                                           {0x566F2A, 0x44591F, 0x6E8A3A, 0x36461A}};
    return shades[static_cast<std::size_t>(family)][shade & 3];
}

// The same session has the same shade everywhere and always.
constexpr int shadeOfSession(std::string_view session)
{
    std::uint32_t hash = 5381;
    for (const char letter : session)
        hash = hash * 33 + static_cast<unsigned char>(letter);
    return hash & 3;
}

} // namespace korvo
