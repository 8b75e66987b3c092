#pragma once

#include "core/records/items/ItemValue.h"

// An item's value as the caller stores it beside the entry, and hands it back when the item goes on.
namespace korvo::core {

constexpr std::size_t smallestMetadata = 64;
constexpr std::size_t largestMetadata = 4'292'608;

// In the arena. `RecordLimit` when it would be too large. Throws std::bad_alloc when the arena is full.
Result<Bytes> writeMetadata(const ItemValue& value, Arena& arena);

// `InvalidCheckpoint` for a record that ends too early or too late, `UnsupportedVersion`, `RecordLimit`,
// `InvalidStoredItem`, `InvalidProviderField`, or what is wrong with its detail. Throws std::bad_alloc when there is no
// memory.
Result<ItemValue> readMetadata(Bytes metadata, Arena& arena, std::pmr::memory_resource& memory);

} // namespace korvo::core
