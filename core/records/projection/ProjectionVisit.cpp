/*
 * Hands a projection to the caller through callbacks: first the turns, then the items in order. An
 * item that the caller already has unchanged is only named by its place in the earlier view;
 * others are passed whole, with their text in chunks. ShownView carries the ids and changedAt
 * values from one visit to the next, and each visit replaces it and gives out the revision that
 * the next one has to name as its base.
 */
#include "core/records/projection/ProjectionVisit.h"

#include "core/records/items/ItemExport.h"
#include "core/records/projection/ShownTurns.h"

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

void showTurns(std::span<const ShownTurn> turns, const Visitor& visitor)
{
    for (std::size_t place = 0; place < turns.size(); ++place) {
        const ShownTurn& shown = turns[place];
        // Lives only for the length of the callback, so the caller has to copy what it wants to
        // keep. A time that is not known goes out as 0.
        const Turn turn{
            .position = place,
            .id = {shown.id.data(), shown.id.size()},
            .phase = exportCode(shown.phase),
            .origin = exportCode(shown.origin),
            .started_at = shown.startedAt.value_or(0),
            .ended_at = shown.endedAt.value_or(0),
            .active = shown.active,
        };
        visitor.turn(visitor.context, &turn);
    }
}

// Finds items in the view before. Items keep their order, so each is looked for behind the one found last.
class EarlierView {
public:
    // Without a usable view the span is empty, so each search fails and all items are copied.
    explicit EarlierView(const ShownView& view, bool usable)
        : entries_(view.entries.data(), usable ? view.count.value_or(0) : 0)
    {
    }

    // With A, B, C shown before and A, C, D now, A is found at 0 and C at 2, past the dropped B,
    // while D is not found. A miss leaves next_ where it was, so the items after a new one can
    // still be found. An item out of order would be copied again and not mixed up with another.
    std::optional<std::uint64_t> find(const Item& item)
    {
        const auto rest = entries_.subspan(next_);
        const auto found = std::ranges::find(rest, item.id, &ShownView::Entry::id);
        if (found == rest.end())
            return std::nullopt;
        const std::size_t place = next_ + static_cast<std::size_t>(found - rest.begin());
        next_ = place + 1;
        // A changed item gives no place, but next_ has moved past it all the same.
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
    // The item goes before its text, so the caller knows the whole length when the first chunk
    // arrives. Each chunk repeats the place it belongs to.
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
    // Only the view shown last can serve as a base: after revision 7, a base of 6 gets everything
    // again, as does one from another instance.
    const bool full = !shown.count || base.lifetime != instance || base.revision != shown.revision;
    korvo_projection_changes changes{};
    if (!full)
        changes.base = base;
    changes.full = full;

    const ItemList& items = projection.items;
    const ShownTurns turns(projection);
    showTurns(turns.all(), visitor);
    EarlierView earlier(shown, !full);
    // The new view is built aside, because `earlier` still reads the entries of `shown`. Writing
    // in place would overwrite entries before they are looked for.
    ShownView now{.revision = shown.revision + 1, .count = static_cast<std::uint16_t>(items.size())};
    for (std::uint32_t place = 0; place < items.size(); ++place) {
        const Item& item = items.at(place);
        now.entries[place] = {item.id, item.changedAt};
        if (const auto previous = earlier.find(item)) {
            ++changes.reused;
            // The turn is told for a reused item too: turns are numbered anew on each visit, so
            // its number can change while the item stays the same.
            reused(visitor.context, place, *previous, turns.turnOf(place));
        } else {
            ++changes.copied;
            changes.copied_text += showItem(item, place, turns.turnOf(place), visitor);
        }
    }
    // From here on the new view counts, and the revision given out below is already the raised
    // one.
    shown = now;
    changes.revision = {instance, shown.revision};
    return changes;
}

} // namespace korvo::core
