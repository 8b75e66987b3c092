/*
 * Reads the system's clocks with `clock_gettime`, behind one stateless object that is made at the
 * first call of `systemClock`.
 */
#include "base/Clock.h"

#include <ctime>

namespace korvo {
namespace {

class SystemClock final : public Clock {
public:
    std::int64_t monotonicNanoseconds() override
    {
        timespec now{};
        clock_gettime(CLOCK_MONOTONIC, &now);
        return now.tv_sec * 1'000'000'000 + now.tv_nsec;
    }

    Result<std::int64_t> unixMilliseconds() override
    {
        timespec now{};
        if (clock_gettime(CLOCK_REALTIME, &now) != 0 || now.tv_sec < 0)
            return Error::ClockFailed;
        // Rounded down to whole milliseconds: 2 s and 1'999'999 ns give 2001.
        return now.tv_sec * 1000 + now.tv_nsec / 1'000'000;
    }
};

} // namespace

Clock& systemClock()
{
    static SystemClock clock;
    return clock;
}

} // namespace korvo
