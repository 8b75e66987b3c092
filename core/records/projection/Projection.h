#pragma once

#include "core/records/projection/ItemList.h"
#include "core/records/projection/TurnTable.h"
#include "core/records/stream/RecordStream.h"

namespace korvo::core {

// One session's events made into the ordered items and turn phases that a conversation shows. Whatever is refused
// leaves everything as it was. Functions that need memory throw std::bad_alloc when there is none, and change nothing
// then.
struct Projection {
    explicit Projection(std::pmr::memory_resource& memory) : stream(memory), items(memory) {}

    // Empty, and bound to a session behind event number `after`.
    void reset(const SessionTarget& session, std::uint64_t after);

    // `UnboundTarget`, `WrongTarget`, `InvalidSequence`, `SequenceGap`, `HistoryNeeded`, or why a record is refused.
    // Events that were fed before are passed over.
    Outcome feed(const SessionEvent& event, std::size_t itemLimit);

    // The events up to this one can't be had. What is there stays, and what was open in it ends, since nobody knows how
    // it went on.
    void goOnBehind(std::uint64_t sequence);

    static constexpr std::uint32_t mostLines = 65; // a message

    std::optional<SessionTarget> target;
    std::uint64_t historyStart = 0; // events up to here are not in it
    bool truncated = false;         // something was left out
    RecordStream stream;
    ItemList items;
    TurnTable turns;

private:
    void applyTurn(const TurnTable::Step& step);
};

} // namespace korvo::core
