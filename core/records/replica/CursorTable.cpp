/*
 * Keeps one slot per followed session and moves its cursor forward by exactly one for each new
 * event. Lookups scan the whole array, since `unbind` leaves gaps that `bind` fills again. `apply`
 * looks up the session alone and then compares the full target, which is how it tells another
 * incarnation from an unknown session.
 */
#include "core/records/replica/CursorTable.h"

namespace korvo::core {

const CursorTable::Slot* CursorTable::find(const SessionTarget& target) const
{
    const auto found = std::ranges::find_if(
        slots_, [&](const Slot& slot) { return slot.occupied && slot.target == target; });
    return found == slots_.end() ? nullptr : &*found;
}

CursorTable::Slot* CursorTable::findSession(const SessionId& session, Work& work)
{
    for (Slot& slot : slots_) {
        if (!slot.occupied)
            continue;
        // Free slots cost nothing in this count; the matching slot is counted too.
        ++work.comparisons;
        if (slot.target.session == session)
            return &slot;
    }
    return nullptr;
}

Outcome CursorTable::bind(const SessionTarget& target, std::uint64_t cursor)
{
    Work uncounted;
    if (findSession(target.session, uncounted))
        return Error::AlreadyBound;
    const auto free = std::ranges::find(slots_, false, &Slot::occupied);
    if (free == slots_.end())
        return Error::SessionLimit;
    *free = {cursor, target, true};
    return {};
}

Outcome CursorTable::unbind(const SessionTarget& target)
{
    const Slot* slot = find(target);
    if (!slot)
        return Error::UnknownSession;
    slots_[static_cast<std::size_t>(slot - slots_.data())] = {};
    return {};
}

Result<std::uint64_t> CursorTable::cursor(const SessionTarget& target) const
{
    const Slot* slot = find(target);
    if (!slot)
        return Error::UnknownSession;
    return slot->cursor;
}

Result<std::uint32_t> CursorTable::apply(const HostId& source, std::span<const SessionEvent> events, Work& work)
{
    std::uint32_t applied = 0;
    for (std::size_t i = 0; i < events.size(); ++i) {
        const SessionEvent& event = events[i];
        ++work.events;
        if (event.target.host != source)
            return Error::WrongHost;
        Slot* slot = findSession(event.target.session, work);
        if (!slot)
            return Error::UnknownSession;
        if (slot->target != event.target)
            return Error::WrongIncarnation;
        // With the cursor at 4, event 4 is passed over, 5 moves the cursor, and a 7 right after it
        // is a gap.
        if (event.sequence <= slot->cursor)
            continue;
        if (event.sequence != slot->cursor + 1)
            return Error::SequenceGap;
        slot->cursor = event.sequence;
        // Bit 31 is the last there is, so `events` may hold at most 32; a larger shift would be
        // undefined.
        applied |= std::uint32_t{1} << i;
    }
    return applied;
}

} // namespace korvo::core
