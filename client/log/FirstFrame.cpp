/*
 * Measures the time from the first `appBegins` to the first frame with a steady clock, which
 * changes to the system's time don't disturb, and logs it once.
 */
#include "client/log/FirstFrame.h"

#include "client/log/Log.h"

#include <chrono>

namespace korvo {
namespace {

using Clock = std::chrono::steady_clock;

std::optional<Clock::time_point> begin;
bool isOver = false;

} // namespace

void appBegins()
{
    if (!isOver && !begin)
        begin = Clock::now();
}

void firstFrameIsShown()
{
    // The exchange comes first, so a frame without a beginning also ends the measurement for good.
    if (std::exchange(isOver, true) || !begin)
        return;
    const auto time = std::chrono::duration_cast<std::chrono::milliseconds>(Clock::now() - *begin);
    logs::lifecycle.info("The first frame is shown after {} ms", time.count());
}

} // namespace korvo
