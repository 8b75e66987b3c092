/*
 * Counts each timed step under its stage and outcome and keeps the latest in a ring; a time that
 * add() refuses only raises unavailable_ and takes neither a place nor a number.
 */
#include "host/request/figures/StageTimes.h"

namespace korvo::host {

void StageTimes::add(Stage stage, StageOutcome outcome, std::int64_t start, std::int64_t end)
{
    if (!times_[static_cast<std::size_t>(stage)][static_cast<std::size_t>(outcome)].add(start, end)) {
        ++unavailable_;
        return;
    }
    latest_[sequence_ % kept] = Timed{sequence_, stage, outcome, context_, start, end};
    ++sequence_;
}

LatencyHistogram StageTimes::latency(Stage stage) const
{
    LatencyHistogram all;
    for (const TimedAttempts& outcome : times_[static_cast<std::size_t>(stage)])
        all.merge(outcome.elapsed);
    return all;
}

} // namespace korvo::host
