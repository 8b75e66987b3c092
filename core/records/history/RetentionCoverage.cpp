#include "core/records/history/RetentionCoverage.h"

#include "core/records/EventExport.h"
#include "core/records/history/HistoryCursor.h"

namespace korvo::core {

Result<bool> coversRetention(const SessionTarget& target, std::uint64_t after, std::uint64_t through,
                             const korvo_retention_source& source)
{
    constexpr std::uint32_t here = 0, noMore = 1;
    if (after >= through || through > HistoryCursor::lastSequence)
        return Error::Malformed;

    std::uint64_t reached = after;
    std::optional<std::pair<std::uint64_t, std::uint64_t>> previous;
    for (;;) {
        korvo_retention_range range{};
        const std::uint32_t answer = source.next(source.context, &range);
        if (answer == noMore)
            return reached >= through;
        if (answer != here)
            return Error::StorageFailed;
        if (importTarget(range.target) != target)
            return Error::WrongTarget;
        const std::pair bounds(range.after, range.through);
        if (range.after >= range.through || range.through > HistoryCursor::lastSequence ||
            (previous && bounds <= *previous))
            return Error::Malformed;
        previous = bounds;
        if (range.after <= reached)
            reached = std::max(reached, range.through);
    }
}

} // namespace korvo::core
