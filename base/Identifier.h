#pragma once

#include "base/Text.h"

#include <array>
#include <compare>
#include <functional>

namespace korvo {

// A fixed number of bytes with a meaning of its own: `struct HostTag; using HostId = Identifier<HostTag, 16>;`
template <class Tag, std::size_t size>
struct Identifier {
    std::array<Byte, size> value{};

    static Result<Identifier> from(Bytes bytes)
    {
        Identifier id;
        if (bytes.size() != size)
            return Error::InvalidIdentifier;
        std::memcpy(id.value.data(), bytes.data(), size);
        return id;
    }

    static Result<Identifier> fromHex(std::string_view text)
    {
        Identifier id;
        if (!readHex(text, id.value))
            return Error::InvalidIdentifier;
        return id;
    }

    Bytes bytes() const { return value; }
    std::string text() const { return hexText(value); }
    bool isZero() const { return *this == Identifier{}; }

    friend auto operator<=>(const Identifier&, const Identifier&) = default;
};

using HostId = Identifier<struct HostTag, 16>;
using SessionId = Identifier<struct SessionTag, 16>;
using RequestId = Identifier<struct RequestTag, 16>;

} // namespace korvo

// Identifiers are random or digests, so their first bytes are hash enough.
template <class Tag, std::size_t length>
struct std::hash<korvo::Identifier<Tag, length>> {
    std::size_t operator()(const korvo::Identifier<Tag, length>& id) const noexcept
    {
        static_assert(length >= sizeof(std::size_t));
        return korvo::loadLittleEndian<std::size_t>(id.value.data());
    }
};
