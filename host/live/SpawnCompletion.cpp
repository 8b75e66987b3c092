/*
 * Finds out whether a session's process has started and stores the answer. The process waits at a
 * gate until the commit behind its start is on disk; then its status is read, with a deadline for
 * the case that none comes. Success marks the session as running. Failure ends the run and settles
 * its command, and after that the guardian is let go.
 */
#include "host/live/SpawnCompletion.h"

#include "database/Store.h"
#include "host/live/LaunchSettlement.h"
#include "host/live/LiveServices.h"
#include "host/live/LiveSession.h"
#include "host/process/Spawn.h"
#include "host/process/guardian/GuardianHandles.h"
#include "host/request/Command.h"
#include "host/request/HostEvent.h"
#include "host/session/SessionEnd.h"

namespace korvo::host {
namespace {

// The test for 'starting' keeps a session that has moved on from being set back to running.
constexpr Sql markRunning = "/* overview */ UPDATE sessions SET state='running' WHERE id=? AND state='starting'";
constexpr std::int32_t notStarted = 127; // as shells say it of a program that can't be run

// None while nobody knows.
std::optional<SpawnStatus> statusOf(const LiveServices& services, const LiveSession& session, std::int64_t now)
{
    const bool isLate = session.startDeadline != 0 && now >= session.startDeadline;
    // The answer wherever the outcome is still open: failed once the deadline has passed,
    // otherwise none. A status that is already known wins over it, so a process found running
    // after the deadline still counts as started.
    const auto unlessLate = isLate ? std::optional(SpawnStatus::failed) : std::nullopt;
    // Must come before the gate is advanced, or the program could run for a start that a crash
    // then wipes from the store.
    if (!services.durability.isDurableOrWake(session.own.after))
        return unlessLate;
    const GateState gate = korvo_host_spawn_advance(session.guardian);
    if (gate == GateState::waiting)
        return unlessLate;
    const SpawnStatus status = korvo_host_spawn_status(session.startStatus.get());
    // A failed gate outweighs the reported status, except for a lack of descriptors, which is kept
    // because recordFailure stores it as the reason.
    if (gate == GateState::failed && status != SpawnStatus::outOfDescriptors)
        return SpawnStatus::failed;
    return status == SpawnStatus::undecided ? unlessLate : status;
}

Outcome recordStart(LiveServices& services, const LiveSession& session)
{
    TRY(services.store.execute(markRunning, session.slot.target.session.text()));
    return {};
}

// The run ends with the same commit that settles its command.
Outcome recordFailure(LiveServices& services, LiveSession& session, SpawnStatus status)
{
    session.slot.launchFailed = true;
    // Handed to endSession to run along with the end of the run, so the command can't stay open
    // for a run that has ended.
    const auto settleCommand = [&](Store& store) -> Outcome {
        TRY(setCommandState(store, session.startCommand, CommandState::Failed));
        if (status != SpawnStatus::outOfDescriptors)
            return {};
        return recordLaunchFailure(store, session.startCommand, {.error = errorName(Error::HostFileLimit)});
    };
    TRY(endSession(services.store, session.slot, notStarted, TRY(momentOf(services)).milliseconds, settleCommand));
    session.isStartSettled = true;
    return {};
}

} // namespace

Outcome completeSessionSpawn(LiveServices& services, LiveSession& session, std::int64_t now)
{
    // The answer is kept in the session. If storing it fails, the next call stores the same answer
    // and doesn't ask the gate again.
    if (!session.spawned)
        session.spawned = statusOf(services, session, now);
    if (!session.spawned)
        return {};
    const bool runs = session.spawned == SpawnStatus::running;
    // Nothing below happens until this is stored: an error returns here, before the status handle
    // is dropped or anyone is told.
    TRY(runs ? recordStart(services, session) : recordFailure(services, session, *session.spawned));

    session.startStatus.reset();
    logHostEvent({.kind = HostEventKind::spawn,
                  .operation = Method::SessionStart,
                  .correlation = session.slot.correlation,
                  .failure = runs ? FailureCategory::none : FailureCategory::other,
                  .value = static_cast<std::uint64_t>(session.guardian)});
    if (!runs) {
        // The guardian is still held although the program didn't start. It is given up after the
        // failure is on record, and then those who wait for the command are told.
        korvo_host_spawn_cancel(session.guardian);
        (void)korvo_host_guardian_abandon(session.guardian).has_value(); // it may have ended by itself
        services.commandSettled(session.startCommand);
    }
    services.sessionChanged(session.slot.target);
    return {};
}

} // namespace korvo::host
