#pragma once

#include "core/records/items/ItemValue.h"
#include "core/records/items/ToolValues.h"

namespace korvo::core {

// What a record's `data` gives to its item.
struct RecordDetail {
    std::string_view json;           // empty: nothing, the item keeps what it has
    std::optional<ToolValues> tools; // none: not looked for
};

// The item after a record that belongs to it; `base` is null for a new one. `ToolOutcomeConflict` when the tool has
// ended in another way already. Throws std::bad_alloc when there is no memory.
Result<ItemValue> mergeItem(const ProviderRecord& record, const RecordDetail& detail, const ItemValue* base,
                            std::pmr::memory_resource& memory);

// The item of a tool whose end another record tells: its result, or the end of its turn. Nothing but status and
// duration change.
Result<ItemValue> endTool(const ItemValue& tool, ToolStatus status, std::optional<std::int64_t> at);

} // namespace korvo::core
