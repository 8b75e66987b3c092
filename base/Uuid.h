#pragma once

#include "base/Identifier.h"
#include "base/Random.h"

namespace korvo {

// A random name, written in five groups: "1B4E28BA-2FA1-41D2-883F-B9A761BDE3FB".
struct Uuid : Identifier<struct UuidTag, 16> {
    static Result<Uuid> draw(RandomSource& random);
    static Result<Uuid> read(std::string_view text); // in either case. `InvalidIdentifier`

    std::string upperText() const;
    std::string lowerText() const;
};

} // namespace korvo

template <>
struct std::hash<korvo::Uuid> : std::hash<korvo::Identifier<korvo::UuidTag, 16>> {};
