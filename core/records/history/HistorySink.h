#pragma once

#include "core/records/history/HistoryEntry.h"
#include "core/records/items/ItemValue.h"

namespace korvo::core {

enum class TextChange : std::int32_t { Unchanged, Append, Replace, AppendAfterGap };

// The database in which a history's items live. Its errors end the page that is being prepared.
class HistorySink {
public:
    struct Stored {
        HistoryEntry entry;
        ItemValue value;
    };

    // Each item as it was stored last, also by this page; none when there is no such item.
    virtual Result<std::optional<Stored>> findItem(const ItemId& id, Arena& arena) = 0;
    virtual Result<std::optional<Stored>> findOpenRequest(std::string_view requestId, Arena& arena) = 0;

    // The item as it is from now on, with what this record does to its text.
    virtual Outcome store(const HistoryEntry& entry, const ItemValue& value, TextChange change, std::string_view text,
                          Arena& arena) = 0;

protected:
    ~HistorySink() = default;
};

} // namespace korvo::core
