#pragma once

#include "core/records/items/ItemValue.h"
#include "core/records/memory/ChunkedText.h"
#include "core/records/provider/ItemIdentity.h"

#include <memory>

namespace korvo::core {

struct Item {
    Item(const ItemId& id, std::pmr::memory_resource& memory) : id(id), text(memory) {}

    ItemId id;
    ItemValue value;
    ChunkedText text;
    std::uint64_t changedAt = 0; // the event
    bool pinned = false;         // an open question or approval: never left out
    bool streaming = false;
    bool textIncomplete = false;

    // How the list's totals have it.
    struct {
        std::size_t bytes = 0;
        bool pinned = false;
    } counted;

    std::size_t footprint() const { return fixedFootprint + value.textBytes() + text.footprint(); }
    static constexpr std::size_t fixedFootprint = 464;
};

struct ReleaseItem {
    void operator()(Item* item) const
    {
        std::pmr::polymorphic_allocator<>(&item->text.memory()).delete_object(item);
    }
};
using OwnedItem = std::unique_ptr<Item, ReleaseItem>;

inline OwnedItem makeItem(const ItemId& id, std::pmr::memory_resource& memory)
{
    return OwnedItem(std::pmr::polymorphic_allocator<>(&memory).new_object<Item>(id, memory));
}

// The items of a conversation in the order in which they first came, and what they take up.
class ItemList {
public:
    explicit ItemList(std::pmr::memory_resource& memory) : items_(&memory) {}

    struct Totals {
        std::size_t count = 0;
        std::size_t bytes = 0;
    };

    std::size_t size() const { return items_.size(); }
    Item& at(std::size_t place) const { return *items_[place].item; }
    Item* find(const ItemId& id) const;

    template <class Predicate>
    Item* findIf(Predicate predicate) const
    {
        const auto found = std::ranges::find_if(items_, [&](const Slot& slot) { return predicate(*slot.item); });
        return found == items_.end() ? nullptr : found->item.get();
    }

    void makeRoomFor(std::size_t more);
    void append(OwnedItem item) noexcept; // into room that was made
    void recount(Item& item) noexcept;    // after a change

    // The oldest item that isn't pinned goes. There has to be one.
    void dropOldest() noexcept;

    const Totals& all() const { return all_; }
    const Totals& pinned() const { return pinned_; }

private:
    // The id's beginning stands beside the item, so that a search reads one short list.
    struct Slot {
        std::uint64_t key;
        OwnedItem item;
    };

    void uncount(Item& item) noexcept;

    std::pmr::vector<Slot> items_;
    Totals all_;
    Totals pinned_;
};

} // namespace korvo::core
