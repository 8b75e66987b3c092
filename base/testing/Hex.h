#pragma once

#include "base/Text.h"

#include <algorithm>
#include <array>

namespace korvo::testing {

// Published vectors are written as hex. A text that isn't hex throws, which fails the test.
inline ByteVector hex(std::string_view text)
{
    return readHex(text).value();
}

template <std::size_t size>
std::array<Byte, size> hex(std::string_view text)
{
    std::array<Byte, size> bytes;
    readHex(text, bytes).value();
    return bytes;
}

} // namespace korvo::testing
