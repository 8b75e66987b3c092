#pragma once

#include <cstdint>
#include <span>
#include <string_view>

namespace korvo::core {

constexpr std::string_view redactedMark = "[redacted]";

struct Redaction {
    std::size_t length = 0;    // of the output
    std::uint32_t secrets = 0; // how many were replaced
    bool isTruncated = false;  // the output was too small: its end is cut anywhere, even inside a character
};

// Copies a text and puts "[redacted]" in place of everything that looks like a credential. The text need not be UTF-8.
// Time in proportion to the text, no heap, never a failure.
Redaction redactSecrets(std::string_view text, std::span<char> output);

std::uint32_t countSecrets(std::string_view text);

} // namespace korvo::core
