#pragma once

#include "base/Clock.h"

#include <atomic>

namespace korvo::testing {

// Time stands still until the test moves it, from any thread.
class SettableClock final : public Clock {
public:
    std::atomic<std::int64_t> nanoseconds = 1'000'000'000;
    std::atomic<std::int64_t> milliseconds = 1'800'000'000'000; // in 2027

    void advance(std::int64_t byMilliseconds)
    {
        nanoseconds += byMilliseconds * 1'000'000;
        milliseconds += byMilliseconds;
    }

    std::int64_t monotonicNanoseconds() override { return nanoseconds; }
    Result<std::int64_t> unixMilliseconds() override { return milliseconds.load(); }
};

} // namespace korvo::testing
