#pragma once

#include "base/Arena.h"
#include "base/Text.h"

#include <algorithm>
#include <charconv>
#include <vector>

namespace korvo::core {

// Text that is put together and then cut to a limit, at the end of a line where there is one. What lies beyond the
// limit is never stored. Throws std::bad_alloc when the arena is full.
class LimitedText {
public:
    LimitedText(std::size_t limit, Arena& arena) : limit_(limit), text_(&arena) {}

    LimitedText& operator<<(std::string_view text)
    {
        const std::string_view fitting = text.substr(0, limit_ + 1 - text_.size());
        text_.insert(text_.end(), fitting.begin(), fitting.end());
        return *this;
    }
    LimitedText& operator<<(std::size_t number)
    {
        char digits[20];
        return *this << std::string_view(digits, std::to_chars(std::begin(digits), std::end(digits), number).ptr);
    }

    bool isFull() const { return text_.size() > limit_; }

    // The text lives in the arena. Zero bytes, which the texts of items can't have, are blanks.
    std::string_view finish()
    {
        std::string_view text(text_.data(), text_.size());
        if (isFull()) {
            const std::size_t lastLine = text.substr(0, limit_).rfind('\n');
            text = lastLine == text.npos ? utf8Prefix(text, limit_) : text.substr(0, lastLine + 1);
        }
        std::ranges::replace(text_, '\0', ' ');
        return text;
    }

private:
    std::size_t limit_;
    std::pmr::vector<char> text_;
};

} // namespace korvo::core
