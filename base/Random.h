#pragma once

#include "base/Bytes.h"

#include <array>

namespace korvo {

// Where random bytes come from. Whoever needs them is handed a source, so that tests can fix what is drawn.
class RandomSource {
public:
    virtual ~RandomSource() = default;

    // All of `into`, or `EntropyUnavailable`.
    virtual Outcome fill(MutableBytes into) = 0;

    // For nonces, salts and names: `TRY(random.draw<16>())`. Draw keys straight into a Secret's `mutableBytes()`.
    template <std::size_t size>
    Result<std::array<Byte, size>> draw()
    {
        std::array<Byte, size> bytes;
        TRY(fill(bytes));
        return bytes;
    }
};

// The operating system's secure source.
RandomSource& systemRandom();

} // namespace korvo
