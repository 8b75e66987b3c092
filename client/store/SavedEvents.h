#pragma once

#include "core/records/EventBatch.h"
#include "database/Store.h"

#include <optional>

// What sessions have said, as their computers sent it: events, and for each session the cursor up to which it is whole.
namespace korvo {

// Events of one session in rising order, with their bytes.
class EventPage {
public:
    EventPage() = default;
    EventPage(EventPage&&) = default;
    EventPage& operator=(EventPage&&) = default;

    std::span<const core::SessionEvent> events() const { return events_; }

    std::uint64_t boundary = 0; // how far the session is saved; nothing of it is here beyond this

private:
    friend class EventReader;
    ByteVector data_;
    std::vector<core::SessionEvent> events_;
};

// Which events of a session, and at most how many. None lies beyond the session's cursor.
struct EventRange {
    std::size_t limit = 0;
    std::uint64_t after = 0;
    std::optional<std::uint64_t> through = {};
    bool newest = false; // the last ones of the range instead of the first
};

// 0 for a session of which nothing is saved.
Result<std::uint64_t> savedCursor(Store& store, const core::SessionTarget& target);
Outcome moveCursor(Store& store, const core::SessionTarget& target, std::uint64_t to);

Result<EventPage> readEvents(Store& store, const core::SessionTarget& target, const EventRange& range);

// Takes in pages as they were received, one after the other. What they have beyond the cursor is stored, and the cursor
// moves with it; what was there before is passed over. Gives back the new cursor. `SequenceGap` when something is missing
// between, or else what is wrong with a page: then nothing may be kept of it.
Result<std::uint64_t> takeInPages(Store& store, const core::SessionTarget& target, std::span<const ByteVector> pages);

} // namespace korvo
