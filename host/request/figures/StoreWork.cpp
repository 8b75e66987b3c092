/*
 * Turns the store's running totals per phase into snapshots, and the difference between two of
 * them into the work that fell within a timed stretch.
 */
#include "host/request/figures/StoreWork.h"

namespace korvo::host {

PhaseSnapshot StorePhases::snapshot(std::int64_t now) const
{
    PhaseSnapshot snapshot{.at = now, .work = {}};
    // Stops at the sixth phase: the seventh lies within the first and would be counted twice.
    for (std::size_t phase = 0; phase < phaseCount; ++phase) {
        const auto& [success, failed, failures] = times[phase];
        snapshot.work[phase] = {.attempts = success.count + failed.count,
                                .nanoseconds = success.sumNanoseconds + failed.sumNanoseconds};
    }
    return snapshot;
}

void PhaseTiming::add(const PhaseSnapshot& start, const PhaseSnapshot& end)
{
    wall.add(start.at, end.at);
    bool worked = false;
    // All phases are checked before one is added, so a refused pair leaves work as it was, though
    // wall has its time already.
    for (std::size_t phase = 0; phase < phaseCount; ++phase) {
        const PhaseWork& before = start.work[phase];
        const PhaseWork& after = end.work[phase];
        // The counters only grow: a snapshot from elsewhere tells nothing.
        if (after.attempts < before.attempts || after.unavailable < before.unavailable ||
            after.nanoseconds < before.nanoseconds) {
            ++unavailable;
            return;
        }
        worked |= after.attempts != before.attempts;
    }
    for (std::size_t phase = 0; phase < phaseCount; ++phase) {
        work[phase].attempts += end.work[phase].attempts - start.work[phase].attempts;
        work[phase].unavailable += end.work[phase].unavailable - start.work[phase].unavailable;
        work[phase].nanoseconds += end.work[phase].nanoseconds - start.work[phase].nanoseconds;
    }
    ++(worked ? withWork : withoutWork);
}

} // namespace korvo::host
