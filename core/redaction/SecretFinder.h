#pragma once

#include "core/redaction/GroupedCodes.h"
#include "core/redaction/LooseTokens.h"

#include <optional>

namespace korvo::core {

// A stretch of a text that looks like a credential. What gives it away, such as `password=`, stands before it.
struct Secret {
    std::size_t sign; // where that begins; the secret's own beginning when there is nothing
    std::size_t begin;
    std::size_t end;
};

// Finds the secrets of a text, which need not be UTF-8, one after the other:
//
//     SecretFinder finder(text);
//     while (const auto secret = finder.next())
//         hide(text.substr(secret->begin, secret->end - secret->begin));
//
// The time is in proportion to the text, whatever it holds.
class SecretFinder {
public:
    explicit SecretFinder(std::string_view text) : text_(text), codes_(text), tokens_(text) {}

    // The next one, if its sign begins before `end`.
    std::optional<Secret> next(std::size_t end = std::string_view::npos);

private:
    std::optional<Secret> secretAt(std::size_t place);

    std::string_view text_;
    std::size_t place_ = 0;
    GroupedCodes codes_;
    LooseTokens tokens_;
};

} // namespace korvo::core
