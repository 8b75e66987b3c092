#pragma once

#include "core/records/projection/ItemList.h"
#include "core/records/projection/TurnTable.h"
#include "core/records/stream/RecordStream.h"

namespace korvo::core {

// What one event does to a conversation. The records of the event are taken in here, and nothing shows until all of
// them were and `commit` puts them into the list at once.
class ItemChanges final : public RecordTaker {
public:
    // `stream` is what the event is followed with. `joinedAt` is where it was joined, 0 at its beginning: an item that
    // began before may lack text.
    ItemChanges(const SessionTarget& target, const SessionEvent& event, std::uint64_t joinedAt, RecordStream& stream,
                ItemList& items);

    Outcome take(const ProviderRecord& record, Arena& arena) override;

    // Everything that can still fail: `HistoryNeeded` when the pinned items alone are too many or too long.
    Outcome prepare(std::size_t itemLimit);

    // True when something had to be left out: old items, or the beginnings of long texts.
    bool commit(std::size_t itemLimit) noexcept;

    std::span<const TurnTable::Step> turnSteps() const { return turnSteps_; }

private:
    struct Change {
        Item* stored;  // null for a new item
        OwnedItem now; // its text is only what comes to the stored one's
        bool replacesText = false;
    };

    ItemId itemOf(const ProviderRecord& record);
    template <class Predicate>
    const Item* findLatest(Predicate predicate) const;
    const Item& latest(const Item& stored) const;
    const Change* findChange(const ItemId& id) const;
    Change& changeOf(const ItemId& id);

    Outcome endToolCall(const ProviderRecord& result);
    Outcome endOpenTools(const ProviderRecord& end);
    Outcome end(const Item& tool, ToolStatus status, std::optional<std::int64_t> at);

    const SessionTarget& target_;
    const SessionEvent& event_;
    std::uint64_t joinedAt_;
    RecordStream& stream_;
    ItemList& items_;
    std::pmr::vector<Change> changes_;
    std::pmr::vector<TurnTable::Step> turnSteps_;
};

} // namespace korvo::core
