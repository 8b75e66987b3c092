/*
 * Walks a host's ranges once and moves forward the point up to which nothing is missing.
 */
#include "core/records/history/RetentionCoverage.h"

#include "core/records/history/HistoryCursor.h"

namespace korvo::core {

Result<bool> coversRetention(const SessionTarget& target, std::uint64_t after, std::uint64_t through,
                             const RetentionSource& next)
{
    if (after >= through || through > HistoryCursor::lastSequence)
        return Error::Malformed;

    std::uint64_t reached = after;
    std::optional<std::pair<std::uint64_t, std::uint64_t>> previous;
    for (;;) {
        const std::optional<RetentionRange> range = TRY(next());
        if (!range)
            return reached >= through;
        if (range->target != target)
            return Error::WrongTarget;
        const std::pair bounds(range->after, range->through);
        if (range->after >= range->through || range->through > HistoryCursor::lastSequence ||
            (previous && bounds <= *previous))
            return Error::Malformed;
        previous = bounds;
        // From 10 through 30, the ranges 5 to 20 and 15 to 30 reach 30. With 21 to 30 as the
        // second, event 21 is missing and 20 stays. Reading goes on after the goal, so later
        // ranges are checked too.
        if (range->after <= reached)
            reached = std::max(reached, range->through);
    }
}

} // namespace korvo::core
