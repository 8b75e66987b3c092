#pragma once

#include "core/korvo_core.h"
#include "core/records/history/HistoryEntry.h"
#include "core/records/items/ItemValue.h"

namespace korvo::core {

enum class TextChange : std::int32_t { Unchanged, Append, Replace, AppendAfterGap };

// The caller's database, where a history's items live. What it answers is checked like any other input.
class HistorySink {
public:
    struct Stored {
        HistoryEntry entry;
        ItemValue value;
    };

    HistorySink(const korvo_history_sink& sink, const SessionTarget& target, std::pmr::memory_resource& memory)
        : sink_(sink), target_(target), memory_(memory)
    {
    }

    // None when there is no such item. `StorageFailed`, `WrongTarget`, `InvalidStoredItem` or why its metadata is
    // refused.
    Result<std::optional<Stored>> findItem(const ItemId& id, Arena& arena) const;
    Result<std::optional<Stored>> findOpenRequest(std::string_view requestId, Arena& arena) const;

    // `StorageFailed`, or `RecordLimit` for an item that is too large.
    Outcome store(const HistoryEntry& entry, const ItemValue& value, TextChange change, std::string_view text,
                  Arena& arena) const;

private:
    Result<std::optional<Stored>> find(std::uint32_t keyKind, Bytes key, Arena& arena) const;

    const korvo_history_sink& sink_;
    const SessionTarget& target_;
    std::pmr::memory_resource& memory_;
};

} // namespace korvo::core
