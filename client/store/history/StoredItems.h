#pragma once

#include "base/Uuid.h"
#include "core/records/history/HistorySink.h"
#include "database/Store.h"

#include <unordered_map>

namespace korvo {

// One generation's items while a step builds it. Each is read once, changes in memory, and is written once at the end:
// nobody could ever see what it was in between, as snapshots end where steps do.
class StoredItems final : public core::HistorySink {
public:
    // The memory holds the items' texts, and must outlive this.
    StoredItems(Store& store, const Uuid& generation, const core::SessionTarget& target,
                std::pmr::memory_resource& memory)
        : store_(store), generation_(generation.lowerText()), target_(target), memory_(memory)
    {
    }

    Result<std::optional<Stored>> findItem(const core::ItemId& id, Arena& arena) override;
    Result<std::optional<Stored>> findOpenRequest(std::string_view requestId, Arena& arena) override;
    Outcome store(const core::HistoryEntry& entry, const core::ItemValue& value, core::TextChange change,
                  std::string_view text, Arena& arena) override;

    // The changes since the last call of either stay, or they never were.
    void keep();
    void undo();

    std::size_t changed() const { return changed_; } // how many items there are to write
    Outcome write();

private:
    struct TextGap {
        std::uint64_t offset;
        core::HistoryPosition revision;
    };

    struct Item {
        std::optional<Stored> now; // none for an item that isn't there
        bool isNew = false;        // has no row yet
        bool isChanged = false;
        std::uint64_t textFrom = 0; // where `text` goes on from what is stored, within the text's epoch
        std::string text;
        std::vector<TextGap> gaps;
        std::size_t undo = 0; // its place in `undo_` and 1, if it has one
    };

    // An item as it was before the batch. Texts only grow, so their length is enough, unless they were replaced.
    struct Undo {
        core::ItemId id;
        std::optional<Stored> now;
        bool isNew;
        bool isChanged;
        std::uint64_t textFrom;
        std::size_t textSize;
        std::size_t gapCount;
        std::optional<std::pair<std::string, std::vector<TextGap>>> replaced = {};
    };

    Result<Item*> load(const core::ItemId& id, Arena& arena);
    Undo& remember(const core::ItemId& id, Item& item);
    Outcome writeItem(Item& item);
    Outcome writeMetadata(const core::ItemValue& value, Bytes digest, Bytes record);
    Outcome writeText(const Item& item);

    Store& store_;
    const std::string generation_;
    const core::SessionTarget& target_;
    std::pmr::memory_resource& memory_;
    std::unordered_map<core::ItemId, Item> items_;
    std::vector<Undo> undo_;
    std::size_t changed_ = 0;
};

} // namespace korvo
