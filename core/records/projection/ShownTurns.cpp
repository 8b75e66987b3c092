/*
 * Works out the turns to show from the items of a projection. Turns are numbered in the order in
 * which items first name them, through a small hash table; the items give origin and start, and
 * the turn table then adds phase, end and perhaps an earlier start.
 */
#include "core/records/projection/ShownTurns.h"

#include "core/records/items/ItemStates.h"

namespace korvo::core {

ShownTurns::ShownTurns(const Projection& projection)
{
    // Left unset on purpose: a place is read only once the turn has an origin, and is written
    // together with it.
    std::array<std::uint64_t, 512> toldAt; // the event that brought a turn's origin
    slots_.fill(none);
    for (std::size_t place = 0; place < projection.items.size(); ++place) {
        const Item& item = projection.items.at(place);
        turnOf_[place] = none;
        if (item.value.turnId.empty())
            continue;
        const std::uint32_t number = turnOf_[place] = find(item.value.turnId.view());
        ShownTurn& turn = turns_[number];
        if (item.value.admittedAt)
            turn.startedAt = std::min(turn.startedAt.value_or(*item.value.admittedAt), *item.value.admittedAt);
        // The latest event wins: origins told at 5, 9 and 7 leave the one from 9. On a tie the
        // later item wins.
        if (item.value.origin && (!turn.origin || item.changedAt >= toldAt[number])) {
            turn.origin = item.value.origin;
            toldAt[number] = item.changedAt;
        }
    }
    for (ShownTurn& turn : std::span(turns_).first(count_)) {
        const TurnTable::Turn* const known = projection.turns.find(TurnTable::keyOf(turn.id));
        if (known == nullptr)
            continue;
        turn.phase = shownPhase(known->phase);
        turn.active = known->phase && !hasEnded(*known->phase);
        turn.endedAt = known->endedAt;
        if (known->startedAt)
            turn.startedAt = std::min(turn.startedAt.value_or(*known->startedAt), *known->startedAt);
    }
}

std::uint32_t ShownTurns::find(std::string_view id)
{
    std::size_t slot = std::hash<std::string_view>()(id) % slots_.size();
    // Goes on from the last slot to slot 0. For a new id it ends only at a free slot, so there
    // must be more slots than turns.
    while (slots_[slot] != none && turns_[slots_[slot]].id != id)
        slot = (slot + 1) % slots_.size();
    if (slots_[slot] == none) {
        slots_[slot] = count_;
        turns_[count_++].id = id;
    }
    return slots_[slot];
}

} // namespace korvo::core
