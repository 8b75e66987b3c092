#pragma once

#include <cstdint>
#include <span>
#include <string_view>

namespace korvo::core {

enum class Risk : std::uint8_t {
#define KORVO_RISK(name, reason, action) name,
#include "core/review/RiskReasons.inc"
#undef KORVO_RISK
};

std::string_view reasonOf(Risk risk);

// The label for a reason, and "approve" for a sentence that is none.
std::string_view riskAction(std::string_view reason);

// What the person confirms with: the label and, after a space, as much of the detail as fits. Without a detail it is
// the label itself, else it lies in `buffer`.
std::string_view riskActionLine(Risk risk, std::string_view detail, std::span<char, 64> buffer);

} // namespace korvo::core
