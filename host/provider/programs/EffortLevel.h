#pragma once

#include "base/RecordNames.h"

#include <cstdint>
#include <string_view>

namespace korvo::host {

// How hard an agent is to think, from least to most.
enum class EffortLevel : std::uint8_t { None, Minimal, Low, Medium, High, Xhigh, Max };

constexpr auto names(Enumeration<EffortLevel>)
{
    return enumeration<EffortLevel>({{"none", EffortLevel::None},
                                     {"minimal", EffortLevel::Minimal},
                                     {"low", EffortLevel::Low},
                                     {"medium", EffortLevel::Medium},
                                     {"high", EffortLevel::High},
                                     {"xhigh", EffortLevel::Xhigh},
                                     {"max", EffortLevel::Max}});
}

// An effort that stands outside the scale is within its own text only.
inline bool isEffortWithin(std::string_view requested, std::string_view limit)
{
    const auto wanted = valueNamed<EffortLevel>(requested);
    const auto highest = valueNamed<EffortLevel>(limit);
    return requested == limit || (wanted && highest && *wanted <= *highest);
}

} // namespace korvo::host
