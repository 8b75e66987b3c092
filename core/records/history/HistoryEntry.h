#pragma once

#include "core/records/provider/ItemIdentity.h"

#include <compare>

namespace korvo::core {

// An event, and a record line within its message.
struct HistoryPosition {
    std::uint64_t sequence = 0;
    std::uint32_t line = 0;

    friend auto operator<=>(const HistoryPosition&, const HistoryPosition&) = default;
};

// An item as the caller has it stored.
struct HistoryEntry {
    SessionTarget target;
    ItemId id;
    HistoryPosition first;
    HistoryPosition revision; // the last change
    HistoryPosition epoch;    // where its present text began
    std::uint64_t textBytes = 0;
    bool pending = false;
    bool incomplete = false; // the text has a hole

    friend bool operator==(const HistoryEntry&, const HistoryEntry&) = default;
};

} // namespace korvo::core
