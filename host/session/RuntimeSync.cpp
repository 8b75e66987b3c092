/*
 * Updates the rows that depend on a session's running program, inside the transaction of the
 * caller, and keeps the epoch that those rows are stamped with. A sync settles the budget hold
 * first, then lets held deliveries go if the agent takes them, and last stamps the authority rows
 * with the current epoch.
 */
#include "host/session/RuntimeSync.h"

#include "database/Store.h"
#include "host/session/AgentResultsCursor.h"
#include "host/session/BudgetHolds.h"
#include "host/session/SessionSlot.h"

#include <cassert>

namespace korvo::host {
namespace {

// Held requests such as 'a2a-in-7' are queued again, while 'a2a-in-c-7' matches the second pattern
// and stays held.
constexpr Sql releaseDeliveries =
    "UPDATE queued_tasks SET state='queued' WHERE session=? AND incarnation=? AND state='held' AND request GLOB "
    "'a2a-in-*' AND request NOT GLOB 'a2a-in-c-*'";
constexpr Sql stampAuthority =
    "UPDATE provider_authority_counts SET epoch=(SELECT value FROM provider_authority_epoch WHERE id=1) WHERE "
    "session=?1 AND incarnation=?2 AND retired=0";
constexpr Sql resetCheckpoint =
    "UPDATE runtime_checkpoints SET position=NULL,checkpoint=NULL,partial=NULL WHERE session=?1 AND incarnation=?2";
// At the largest 64-bit integer SQLite would go on with a floating point number. The condition
// then leaves the row alone, and the caller sees that no row was changed.
constexpr Sql bumpEpoch =
    "UPDATE provider_authority_epoch SET value=value+1 WHERE id=1 AND typeof(value)='integer' AND "
    "value<9223372036854775807";

constexpr Sql selectEpoch = "SELECT value FROM provider_authority_epoch WHERE id=1";

bool takesDeliveries(const AgentState& agent)
{
    const TurnPhase phase = agent.tracker.phase;
    return !agent.holdsDeliveries && phase != TurnPhase::Failed && phase != TurnPhase::Interrupted;
}

} // namespace

Outcome syncSessionRuntimeState(Store& store, SessionSlot& slot, bool release, std::int64_t monotonicNow)
{
    assert(store.inTransaction());
    const std::string session = slot.target.session.text();
    const std::string incarnation = slot.target.incarnation.text();

    TRY(reconcileBudgetHold(store, slot, release, monotonicNow));
    if (release && slot.agent && takesDeliveries(*slot.agent)) {
        TRY(store.execute(releaseDeliveries, session, incarnation));
        // Set even if no row was released.
        slot.agent->queuedWork = true;
        TRY(setAgentResultsHold(store, slot.target.session, false));
    }
    TRY(store.execute(stampAuthority, session, incarnation));
    if (!slot.agent) // an agent's checkpoint says how much of its output is stored, and must outlive this
        TRY(store.execute(resetCheckpoint, session, incarnation));
    return {};
}

Outcome bumpProviderAuthorityEpoch(Store& store)
{
    if (TRY(store.execute(bumpEpoch)) != 1)
        return Error::CorruptStorage;
    return {};
}

Result<std::uint64_t> readProviderAuthorityEpoch(Store& store)
{
    const std::int64_t epoch = TRY(store.queryInteger(selectEpoch));
    // Zero and negative values are refused before the cast could make a huge epoch of them.
    return epoch >= 1 ? Result<std::uint64_t>(static_cast<std::uint64_t>(epoch)) : Error::CorruptStorage;
}

} // namespace korvo::host
