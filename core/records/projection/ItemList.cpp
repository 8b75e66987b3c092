/*
 * Holds the items in order of arrival and keeps running totals of their number and bytes, so that
 * checking a limit needs no walk through the list. Each item remembers what it was counted with,
 * so `recount` can take exactly that away before it adds the new size.
 */
#include "core/records/projection/ItemList.h"

namespace korvo::core {
namespace {

std::uint64_t keyOf(const ItemId& id)
{
    return loadLittleEndian<std::uint64_t>(id.value.data());
}

} // namespace

Item* ItemList::find(const ItemId& id) const
{
    const std::uint64_t key = keyOf(id);
    // Ids with the same first 8 bytes share a key, so the whole id decides.
    const auto found =
        std::ranges::find_if(items_, [&](const Slot& slot) { return slot.key == key && slot.item->id == id; });
    return found == items_.end() ? nullptr : found->item.get();
}

void ItemList::makeRoomFor(std::size_t more)
{
    // At least doubles: 8 full places and one more make 16, which spares a new reserve for the
    // next items.
    if (const std::size_t needed = items_.size() + more; needed > items_.capacity())
        items_.reserve(std::max(needed, items_.capacity() * 2));
}

void ItemList::append(OwnedItem item) noexcept
{
    Item& appended = *item;
    items_.push_back({keyOf(item->id), std::move(item)});
    recount(appended);
}

void ItemList::recount(Item& item) noexcept
{
    uncount(item);
    item.counted = {item.footprint(), item.pinned};
    for (Totals* const totals : {&all_, item.pinned ? &pinned_ : nullptr})
        if (totals != nullptr)
            *totals = {totals->count + 1, totals->bytes + item.counted.bytes};
}

void ItemList::uncount(Item& item) noexcept
{
    // 0 means not counted yet, since a footprint is at least 464.
    if (item.counted.bytes == 0)
        return;
    for (Totals* const totals : {&all_, item.counted.pinned ? &pinned_ : nullptr})
        if (totals != nullptr)
            *totals = {totals->count - 1, totals->bytes - item.counted.bytes};
    item.counted = {};
}

void ItemList::dropOldest() noexcept
{
    const auto oldest = std::ranges::find_if(items_, [](const Slot& slot) { return !slot.item->pinned; });
    uncount(*oldest->item);
    items_.erase(oldest);
}

} // namespace korvo::core
