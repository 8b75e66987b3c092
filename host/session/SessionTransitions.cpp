/*
 * Reads a session's state, changes it and writes it back through the store, leaving the
 * transaction to the caller. An accepted cause goes on from the session to its ancestors, while
 * word of a finished turn is merely stored in the state for a later cause to settle.
 */
#include "host/session/SessionTransitions.h"

#include "base/Arena.h"
#include "host/session/SessionFamily.h"
#include "host/session/StateStep.h"

namespace korvo::host {

Outcome applySessionEvent(Store& store, const core::SessionTarget& target, const CauseEvent& event, std::int64_t now,
                          std::optional<std::uint64_t> record)
{
    std::array<Byte, 16384> near; // enough for most families
    Arena arena(near, std::pmr::new_delete_resource());
    auto changed = TRY(stepSessionState({store, arena, now, record}, target, event));
    // The cause was refused and logged, so the ancestors have nothing to learn.
    if (!changed)
        return {};
    return propagateToAncestors(store, target, std::move(*changed), now, arena);
}

Outcome keepPendingFinish(Store& store, const core::SessionTarget& target, const PendingFinish& finish)
{
    Arena arena;
    auto state = TRY(readSessionState(store, target.session, arena));
    if (!state) // an agent that an older host started
        state = SessionState{.incarnation = target.incarnation, .facts = {.uncertain = true}};
    if (state->incarnation != target.incarnation)
        return {}; // news of a run that is over
    state->pendingFinish = finish;
    return writeSessionState(store, target.session, *state);
}

} // namespace korvo::host
