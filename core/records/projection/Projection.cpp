/*
 * Feeds a session's events in sequence into the item list and the turn table. `feed` does the work
 * that can fail on a copy of the stream and on `ItemChanges`; only after `prepare` do items,
 * stream and turns take on the new state. `reset` has to bind a session first, and `goOnBehind`
 * skips a stretch of events and closes what was open.
 */
#include "core/records/projection/Projection.h"

#include "core/records/projection/ItemChanges.h"

namespace korvo::core {

void Projection::reset(const SessionTarget& session, std::uint64_t after)
{
    *this = Projection(stream.memory());
    target = session;
    historyStart = stream.cursor = after;
    // Behind event 0 nothing is missing; anywhere else the first bytes may belong to a record that
    // began earlier.
    truncated = stream.midRecord = after != 0;
}

Outcome Projection::feed(const SessionEvent& event, std::size_t itemLimit)
{
    if (!target)
        return Error::UnboundTarget;
    if (event.target != *target)
        return Error::WrongTarget;
    // Tested before the cursor, or 0 would pass for an event fed before.
    if (event.sequence == 0)
        return Error::InvalidSequence;
    if (event.sequence <= stream.cursor)
        return {};
    if (event.sequence != stream.cursor + 1)
        return Error::SequenceGap;

    RecordStream next = stream;
    ItemChanges changes(*target, event, historyStart, next, items);
    TRY(next.follow(event, mostLines, changes));
    TRY(changes.prepare(itemLimit));

    truncated |= changes.commit(itemLimit);
    stream = std::move(next);
    for (const TurnTable::Step& step : changes.turnSteps())
        applyTurn(step);
    return {};
}

void Projection::goOnBehind(std::uint64_t sequence)
{
    for (std::size_t place = 0; place < items.size(); ++place) {
        Item& item = items.at(place);
        const bool isOpenTool = item.value.toolStatus && !isFinal(*item.value.toolStatus) && !item.value.isRequest();
        if (!isOpenTool && !item.pinned && !item.streaming)
            continue;
        if (isOpenTool)
            item.value.toolStatus = ToolStatus::Unknown;
        // An outcome that is there already stays; `Closed` is only for requests that have none.
        if (item.pinned && !item.value.outcome)
            item.value.outcome = RequestOutcome::Closed;
        item.pinned = item.streaming = false;
        item.changedAt = sequence;
        items.recount(item);
    }
    for (TurnTable::Turn& turn : turns.turns())
        if (turn.phase && !hasEnded(*turn.phase))
            turn = {};

    stream.partial.clear();
    stream.message.reset();
    stream.memo.link.reset();
    stream.session = {};
    stream.fragmentStart = 0;
    historyStart = stream.cursor = sequence;
    truncated = stream.midRecord = true;
}

// There is always a place: at most as many turns have items as the table holds.
void Projection::applyTurn(const TurnTable::Step& step)
{
    if (turns.apply(step))
        return;
    // One key per item, so the list must not hold more items than `maximumTurns`. Keys repeat when
    // items share a turn, which does no harm to the search.
    std::array<Digest, TurnTable::maximumTurns> needed;
    for (std::size_t place = 0; place < items.size(); ++place)
        needed[place] = TurnTable::keyOf(items.at(place).value.turnId.view());
    const auto shown = std::span(needed).first(items.size());
    turns.keepOnly([&](const Digest& key) { return std::ranges::find(shown, key) != shown.end(); });
    turns.apply(step);
}

} // namespace korvo::core
