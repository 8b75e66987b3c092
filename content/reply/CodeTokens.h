#pragma once

#include <cstdint>
#include <string_view>
#include <vector>

namespace korvo::content {

// What stands out in code of any language.
struct CodeToken {
    enum class Kind : std::uint8_t { String, Comment, Keyword, Number };

    std::uint32_t from = 0; // bytes
    std::uint32_t to = 0;
    Kind kind = Kind::String;

    bool operator==(const CodeToken&) const = default;
};

// In order; what lies between them is plain. Code whose language isn't known, or of more than 128,000 bytes, has none.
std::vector<CodeToken> codeTokens(std::string_view code, std::string_view language);

// "TypeScript" for "ts", and the language as it was written where there is no better word. Empty if there is none.
std::string_view languageLabel(std::string_view language);

} // namespace korvo::content
