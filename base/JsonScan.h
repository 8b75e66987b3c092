#pragma once

#include "base/Bytes.h"

namespace korvo::json {

inline constexpr std::uint64_t everyByte = 0x0101010101010101;
inline constexpr std::uint64_t highBits = 0x80 * everyByte;

// The first quotation mark, backslash or control character, or `end`; looks at eight bytes at a time. Those passed on
// the way are joined into `seen`: while none of them has its high bit set, the text is ASCII.
inline const char* findSpecial(const char* from, const char* end, std::uint64_t& seen)
{
    const auto zeros = [](std::uint64_t word) { return (word - everyByte) & ~word; };
    while (end - from >= 8) {
        const auto word = loadLittleEndian<std::uint64_t>(reinterpret_cast<const Byte*>(from));
        const std::uint64_t control = (word - 0x20 * everyByte) & ~word;
        const std::uint64_t quoting = zeros(word ^ '"' * everyByte) | zeros(word ^ '\\' * everyByte);
        const std::uint64_t special = (control | quoting) & highBits;
        seen |= word;
        // Borrows can mark bytes wrongly, but only above the first that is marked rightly.
        if (special != 0)
            return from + std::countr_zero(special) / 8;
        from += 8;
    }
    for (; from != end; ++from) {
        const auto byte = static_cast<Byte>(*from);
        if (byte == '"' || byte == '\\' || byte < 0x20)
            break;
        seen |= byte;
    }
    return from;
}

} // namespace korvo::json
