/*
 * Keeps the times of the last change and the last frame, and works out from them when the next
 * frame is due. `changed` makes a frame wanted, `sent` clears that, and nothing is due again
 * before `arrived`.
 */
#include "host/terminal/FramePace.h"

#include <algorithm>

namespace korvo::host {
namespace {

constexpr std::int64_t millisecond = 1'000'000;
constexpr std::int64_t restTime = 150 * millisecond;

std::int64_t stepFor(FramePace::Conditions conditions)
{
    const std::int64_t step = (conditions.answersKeystrokes ? 8 : 33) * millisecond;
    return conditions.isSlowClient ? 2 * step : step;
}

} // namespace

void FramePace::changed(std::int64_t now)
{
    isDirty_ = true;
    changed_ = now;
}

std::int64_t FramePace::due(const TerminalOutline& outline, Conditions conditions) const
{
    if (!isDirty_ || isUnderWay_)
        return never;
    if (!last_ || last_->outline != outline)
        return changed_;
    // A terminal that never rests would never be shown if only its rest counted.
    return std::min(changed_ + restTime, last_->time + stepFor(conditions));
}

// The next step counts from `now`, when the frame goes out, not from its arrival.
void FramePace::sent(const TerminalOutline& outline, std::int64_t now)
{
    last_ = Frame{outline, now};
    isDirty_ = false;
    isUnderWay_ = true;
}

} // namespace korvo::host
