#include "core/records/projection/ProjectionVisit.h"

#include "core/records/items/ItemExport.h"

namespace korvo::core {
namespace {

using Turn = korvo_projection_turn;
static_assert(sizeof(Turn) == 56);
static_assert(offsetof(Turn, position) == 0);
static_assert(offsetof(Turn, id) == 8);
static_assert(offsetof(Turn, phase) == 24);
static_assert(offsetof(Turn, origin) == 28);
static_assert(offsetof(Turn, started_at) == 32);
static_assert(offsetof(Turn, ended_at) == 40);
static_assert(offsetof(Turn, active) == 48);

using Visitor = korvo_projection_visitor;
static_assert(sizeof(Visitor) == 32 && offsetof(Visitor, context) == 0 && offsetof(Visitor, turn) == 8);
static_assert(offsetof(Visitor, item) == 16 && offsetof(Visitor, text) == 24);

using Changes = korvo_projection_changes;
static_assert(sizeof(Changes) == 56);
static_assert(offsetof(Changes, base) == 0);
static_assert(offsetof(Changes, revision) == 16);
static_assert(offsetof(Changes, full) == 32);
static_assert(offsetof(Changes, copied) == 36);
static_assert(offsetof(Changes, reused) == 40);
static_assert(offsetof(Changes, copied_text) == 48);

// The turns that the items belong to, in the order in which they first come.
class ShownTurns {
public:
    explicit ShownTurns(const ItemList& items)
    {
        slots_.fill(free);
        for (std::size_t place = 0; place < items.size(); ++place) {
            const Item& item = items.at(place);
            turnOf_[place] = free;
            if (item.value.turnId.empty())
                continue;
            turnOf_[place] = find(item.value.turnId.view());
            add(item, turns_[turnOf_[place]]);
        }
    }

    std::uint32_t turnOf(std::size_t item) const { return turnOf_[item] == free ? ItemPlace::noTurn : turnOf_[item]; }

    void show(const TurnTable& table, const Visitor& visitor) const
    {
        for (std::uint16_t place = 0; place < count_; ++place) {
            const ShownTurn& shown = turns_[place];
            const TurnTable::Turn* const known = table.find(TurnTable::keyOf(shown.id));
            const auto phase = known != nullptr ? known->phase : std::nullopt;
            std::optional<std::uint64_t> startedAt = shown.startedAt;
            if (known != nullptr && known->startedAt)
                startedAt = std::min(startedAt.value_or(*known->startedAt), *known->startedAt);
            const Turn turn{
                .position = place,
                .id = {shown.id.data(), shown.id.size()},
                .phase = exportPhase(phase),
                .origin = exportCode(shown.latest != nullptr ? shown.latest->value.origin : std::nullopt),
                .started_at = startedAt.value_or(0),
                .ended_at = known != nullptr ? known->endedAt.value_or(0) : 0,
                .active = phase && !hasEnded(*phase),
            };
            visitor.turn(visitor.context, &turn);
        }
    }

private:
    static constexpr std::uint16_t free = 0xFFFF;

    struct ShownTurn {
        std::string_view id;
        std::optional<std::uint64_t> startedAt;
        const Item* latest = nullptr; // of those that tell their origin
    };

    std::uint16_t find(std::string_view id)
    {
        std::size_t slot = std::hash<std::string_view>()(id) % slots_.size();
        while (slots_[slot] != free && turns_[slots_[slot]].id != id)
            slot = (slot + 1) % slots_.size();
        if (slots_[slot] == free) {
            slots_[slot] = count_;
            turns_[count_++].id = id;
        }
        return slots_[slot];
    }

    static void add(const Item& item, ShownTurn& turn)
    {
        if (item.value.admittedAt)
            turn.startedAt = std::min(turn.startedAt.value_or(*item.value.admittedAt), *item.value.admittedAt);
        if (item.value.origin && (turn.latest == nullptr || item.changedAt >= turn.latest->changedAt))
            turn.latest = &item;
    }

    std::array<std::uint16_t, 1024> slots_; // twice as many as there can be turns
    std::array<std::uint16_t, 512> turnOf_;
    std::array<ShownTurn, 512> turns_{};
    std::uint16_t count_ = 0;
};

// Finds items in the view before. Items keep their order, so each is looked for behind the one found last.
class EarlierView {
public:
    explicit EarlierView(const ShownView& view, bool usable)
        : entries_(view.entries.data(), usable ? view.count.value_or(0) : 0)
    {
    }

    std::optional<std::uint64_t> find(const Item& item)
    {
        const auto rest = entries_.subspan(next_);
        const auto found = std::ranges::find(rest, item.id, &ShownView::Entry::id);
        if (found == rest.end())
            return std::nullopt;
        const std::size_t place = next_ + static_cast<std::size_t>(found - rest.begin());
        next_ = place + 1;
        return found->changedAt == item.changedAt ? std::optional<std::uint64_t>(place) : std::nullopt;
    }

private:
    std::span<const ShownView::Entry> entries_;
    std::size_t next_ = 0;
};

std::uint64_t showItem(const Item& item, std::uint32_t place, std::uint32_t turn, const Visitor& visitor)
{
    const korvo_projection_item exported = exportItem(item.id, item.value,
                                                      {.position = place,
                                                       .turn = turn,
                                                       .sequence = item.changedAt,
                                                       .textLength = item.text.size(),
                                                       .pending = item.pinned,
                                                       .textIncomplete = item.textIncomplete});
    visitor.item(visitor.context, &exported);
    item.text.forEachChunk([&](std::string_view chunk) {
        visitor.text(visitor.context, place, asBytes(chunk).data(), chunk.size());
    });
    return item.text.size();
}

} // namespace

korvo_projection_changes visitChanges(const Projection& projection, std::uint64_t instance, ShownView& shown,
                                      const korvo_projection_revision& base, const Visitor& visitor,
                                      korvo_projection_reuse reused)
{
    const bool full = !shown.count || base.lifetime != instance || base.revision != shown.revision;
    korvo_projection_changes changes{};
    if (!full)
        changes.base = base;
    changes.full = full;

    const ItemList& items = projection.items;
    const ShownTurns turns(items);
    turns.show(projection.turns, visitor);
    EarlierView earlier(shown, !full);
    ShownView now{.revision = shown.revision + 1, .count = static_cast<std::uint16_t>(items.size())};
    for (std::uint32_t place = 0; place < items.size(); ++place) {
        const Item& item = items.at(place);
        now.entries[place] = {item.id, item.changedAt};
        if (const auto previous = earlier.find(item)) {
            ++changes.reused;
            reused(visitor.context, place, *previous, turns.turnOf(place));
        } else {
            ++changes.copied;
            changes.copied_text += showItem(item, place, turns.turnOf(place), visitor);
        }
    }
    shown = now;
    changes.revision = {instance, shown.revision};
    return changes;
}

} // namespace korvo::core
