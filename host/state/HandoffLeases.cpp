/*
 * Checks, after a run that ended in a handoff, that each incarnation it left behind is accounted
 * for. A lease file settles it; without one, the store has to show that the run is over. The first
 * incarnation to fail ends the check.
 */
#include "host/state/HandoffLeases.h"

#include "database/Store.h"
#include "host/platform/ProcessRegistry.h"
#include "host/platform/StateEntries.h"

namespace korvo::host {
namespace {

// A run is finished if its session has ended or has since moved on to another incarnation. A run
// the store doesn't know counts 0, and so is unaccounted for.
constexpr Sql countFinishedRuns =
    "SELECT COUNT(*) FROM session_runs r JOIN sessions s ON s.id=r.session "
    "WHERE r.incarnation=?1 AND (s.incarnation<>?1 OR s.state='ended')";

Outcome checkIncarnation(const std::string& incarnation, int stateFolder, Store& store)
{
    const auto leased = korvo_host_state_entry(stateFolder, "processes/" + incarnation + ".lease");
    if (!leased)
        return Error::StateDirectoryChanged;
    if (!*leased && TRY(store.queryInteger(countFinishedRuns, incarnation)) == 0)
        return Error::HostProcessLeaseChanged;
    return {};
}

} // namespace

Outcome checkHandoffLeases(const HostLifecycle& lastRun, int stateFolder, Store& store)
{
    if (lastRun.phase != HostLifecyclePhase::handoff || !lastRun.incarnations)
        return {};
    const auto guardianLives = korvo_host_guardian_lives(stateFolder);
    if (!guardianLives)
        return Error::GuardianRegistryFailed;
    if (!*guardianLives)
        return {}; // no agent is left that could run unseen
    for (const core::IncarnationId& incarnation : *lastRun.incarnations)
        TRY(checkIncarnation(incarnation.text(), stateFolder, store));
    return {};
}

} // namespace korvo::host
