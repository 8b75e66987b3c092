/*
 * Keeps turns in a fixed array and searches it from front to back by key, both to look a turn up
 * and to apply a step to it.
 */
#include "core/records/projection/TurnTable.h"

namespace korvo::core {
namespace {

auto* findTurn(auto& turns, const Digest& key)
{
    const auto found = std::ranges::find_if(turns, [&](const auto& turn) { return turn.phase && turn.key == key; });
    return found == turns.end() ? nullptr : &*found;
}

} // namespace

const TurnTable::Turn* TurnTable::find(const Digest& key) const
{
    return findTurn(turns_, key);
}

bool TurnTable::apply(const Step& step)
{
    const auto at = step.at ? std::optional(static_cast<std::uint64_t>(*step.at)) : std::nullopt;
    Turn* const turn = findTurn(turns_, step.key);
    if (turn == nullptr) {
        // A place without a phase is free, and a new turn takes the first one.
        const auto free = std::ranges::find(turns_, std::optional<TurnPhase>(), &Turn::phase);
        if (free == turns_.end())
            return false;
        *free = {step.key, step.phase, at, hasEnded(step.phase) ? at : std::nullopt};
        return true;
    }
    if (!hasEnded(*turn->phase)) {
        turn->phase = step.phase;
        if (hasEnded(step.phase))
            turn->endedAt = at;
    }
    // Runs for ended turns too: a late step may still supply a missing start, but steps at 5 and
    // then 9 leave 5.
    if (!turn->startedAt)
        turn->startedAt = at;
    return true;
}

} // namespace korvo::core
