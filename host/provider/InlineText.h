#pragma once

#include <algorithm>
#include <array>
#include <cassert>
#include <cstdint>
#include <string_view>

namespace korvo::host {

// A short text inside a value that is copied and compared as a whole. What lies behind it is zero.
template <std::size_t capacity>
class InlineText {
public:
    constexpr InlineText() = default;
    explicit InlineText(std::string_view text) : length_(static_cast<std::uint16_t>(text.size()))
    {
        assert(text.size() <= capacity);
        std::ranges::copy(text, bytes_.begin());
    }

    std::string_view view() const { return {bytes_.data(), length_}; }
    friend bool operator==(const InlineText&, const InlineText&) = default;

private:
    std::array<char, capacity> bytes_{};
    std::uint16_t length_ = 0;
};

} // namespace korvo::host
