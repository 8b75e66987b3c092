/*
 * Splits events, in their order, into encoded batches, filling each one up to the limit on events
 * or on bytes before the next begins.
 */
#pragma once

#include "core/records/EventBatchWriter.h"
#include "core/testing/RecordEvents.h"

namespace korvo::testing {

// Events as a host sends them.
inline std::vector<ByteVector> pagesOf(std::span<const core::SessionEvent> events)
{
    std::vector<ByteVector> pages;
    while (!events.empty()) {
        std::size_t count = 0, size = core::batchHeadSize;
        // The size already includes the event being tried, so one that would pass the limit isn't
        // counted and begins the next page.
        while (count < std::min(events.size(), core::maximumBatchEvents) &&
               (size += core::sizeInBatch(events[count])) <= core::maximumBatchSize)
            ++count;
        pages.push_back(core::buildBatch(events.first(count)));
        events = events.subspan(count);
    }
    return pages;
}

} // namespace korvo::testing
