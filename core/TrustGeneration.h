#pragma once

#include "base/Identifier.h"

namespace korvo::core {

using GenerationId = Identifier<struct GenerationTag, 16>;

// Names one generation of a host's trust. Serials begin at 1, and no identifier is all zero.
struct TrustGenerationRef {
    std::uint32_t serial = 0;
    GenerationId id;

    bool isValid() const { return serial != 0 && !id.isZero(); }
    friend bool operator==(const TrustGenerationRef&, const TrustGenerationRef&) = default;
};

} // namespace korvo::core
