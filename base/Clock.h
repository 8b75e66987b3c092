#pragma once

#include "base/Result.h"

#include <cstdint>

namespace korvo {

// What time it is. Whoever needs to know is handed a clock, so that tests can set it.
class Clock {
public:
    virtual ~Clock() = default;

    // Nanoseconds that only ever grow, for durations and deadlines. They stand still while the computer sleeps.
    virtual std::int64_t monotonicNanoseconds() = 0;

    // Since 1970, for records and people. The clock can be set back. `ClockFailed` when it stands before 1970.
    virtual Result<std::int64_t> unixMilliseconds() = 0;

    Result<std::int64_t> hostNowSeconds() { return TRY(unixMilliseconds()) / 1000; }
};

Clock& systemClock();

} // namespace korvo
