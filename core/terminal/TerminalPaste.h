#pragma once

#include "base/Bytes.h"

namespace korvo::core {

constexpr std::size_t maximumPaste = 65'536;
constexpr std::size_t pasteMarkers = 12; // what the two markers of a bracketed paste add

struct SanitizedPaste {
    std::size_t length = 0;
    std::uint32_t lineBreaks = 0;
    std::uint32_t removed = 0; // control characters
};

// Text as a terminal may have it: each line break a carriage return, nothing in it that could drive the terminal or end
// a bracketed paste. `InputLimit`, `InvalidUtf8`, or `BufferTooSmall` for less room than the text and its markers.
Result<SanitizedPaste> sanitizePaste(std::string_view text, bool bracketed, MutableBytes output);

} // namespace korvo::core
