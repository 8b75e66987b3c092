#pragma once

#include "base/Hash.h"
#include "base/Random.h"

namespace korvo::testing {

// The same bytes in each run of a test; another seed, other bytes.
class SeededRandom final : public RandomSource {
public:
    explicit SeededRandom(std::string_view seed = "") { stream_.add(seed); }

    Outcome fill(MutableBytes into) override
    {
        stream_.read(into);
        return {};
    }

private:
    Shake256 stream_;
};

// For the way that a failure of the source takes.
class NoRandom final : public RandomSource {
public:
    Outcome fill(MutableBytes) override { return Error::EntropyUnavailable; }
};

} // namespace korvo::testing
