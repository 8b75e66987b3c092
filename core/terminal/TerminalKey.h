#pragma once

#include "base/Bytes.h"

#include <array>

namespace korvo::core {

struct KeyPress {
    std::uint32_t key; // KORVO_KEY_…
    std::string_view text;
    std::uint32_t modifiers;
    std::uint32_t modes;
    bool optionAsMeta;
    std::uint32_t physical; // USB usage code
};

// What a terminal program expects for a key press, after xterm's manner. `InvalidInput` for a text that is no key's.
Result<std::string_view> encodeKey(const KeyPress& press, std::span<char, 64> output);

} // namespace korvo::core
