/*
 * Looks up the texts of a risk in a table made from the same list as the Risk enumeration, so that
 * a risk's number is its place in the table, and builds the line to confirm with.
 */
#include "core/review/Risk.h"

#include "base/Text.h"

#include <algorithm>
#include <array>

namespace korvo::core {
namespace {

struct RiskText {
    std::string_view reason;
    std::string_view action;
};

constexpr auto texts = std::to_array<RiskText>({
#define KORVO_RISK(name, reason, action) {reason, action},
#include "core/review/RiskReasons.inc"
#undef KORVO_RISK
});

// A label of at most 63 characters leaves room in riskActionLine's buffer of 64 for the space
// behind it.
static_assert(std::ranges::all_of(texts, [](const RiskText& text) { return text.action.size() < 64; }));

} // namespace

std::string_view reasonOf(Risk risk)
{
    return texts[static_cast<std::size_t>(risk)].reason;
}

std::string_view riskAction(std::string_view reason)
{
    // Where risks share a reason, the first one's label is given.
    const auto text = std::ranges::find(texts, reason, &RiskText::reason);
    return text == texts.end() ? "approve" : text->action;
}

std::string_view riskActionLine(Risk risk, std::string_view detail, std::span<char, 64> buffer)
{
    const std::string_view label = texts[static_cast<std::size_t>(risk)].action;
    if (detail.empty())
        return label;
    auto end = std::ranges::copy(label, buffer.begin()).out;
    *end++ = ' ';
    end = std::ranges::copy(utf8Prefix(detail, buffer.end() - end), end).out;
    return {buffer.data(), static_cast<std::size_t>(end - buffer.begin())};
}

} // namespace korvo::core
