#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string_view>

namespace korvo::core {

struct SummaryRules {
    bool ellipsis = false;  // cut what doesn't fit and end it with "…", rather than give up
    bool keepLinks = false; // links that carry nothing private
};

// One line of an agent's Markdown as a short plain text: without decoration and invisible characters, each run of
// blanks one space, "[redacted]" for secrets. Tells the length in `output`, or nothing when the line isn't UTF-8 or
// doesn't fit. For outputs of up to a thousand bytes; an empty summary is one too.
std::optional<std::size_t> summarizeLine(std::string_view line, std::span<char> output, const SummaryRules& rules);

// Cuts the first `length` bytes of `output` so that "…" fits behind them, and puts it there. Room for 3 bytes or more.
std::size_t appendEllipsis(std::span<char> output, std::size_t length);

// Takes no room on a screen and can mislead who reads it: controls, bidirectional marks, joiners.
bool isInvisible(char32_t character);

} // namespace korvo::core
