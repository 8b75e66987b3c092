/*
 * Brings a run to its end in a fixed order: the exit is recorded, the launch command settled, open
 * input waited for, the end stored, the guardian released, and then the others are told. An error
 * or open input leaves the sequence early, and a later call starts again from the top. So the
 * early steps must bear repeating, which for the exit record is the task of isEndTold and
 * slot.ended.
 */
#include "host/live/SessionClosing.h"

#include "host/live/LaunchSettlement.h"
#include "host/live/LiveServices.h"
#include "host/live/LiveSession.h"
#include "host/live/ProviderIncident.h"
#include "host/live/delivery/SessionInput.h"
#include "host/live/output/StorageTrouble.h"
#include "host/platform/Log.h"
#include "host/process/Workers.h"
#include "host/process/guardian/GuardianHandles.h"
#include "host/request/HostEvent.h"
#include "host/session/SessionEnd.h"
#include "host/session/SessionGuardian.h"

namespace korvo::host {
namespace {

// Lets releaseSessionGuardian work on the real guardian handles, and turns a plain false from
// forgetting one into an error that can be passed on.
class RunGuardians final : public Guardians {
public:
    bool hasLetGo(const core::IncarnationId& run) override { return korvo_host_guardian_released(run); }
    Outcome forget(const core::IncarnationId& run) override
    {
        return korvo_host_guardian_forget(run) ? Outcome() : Error::GuardianRegistryFailed;
    }
};

// Needs session.exit to be set. An exit code of 0 isn't enough: with a first prompt still unsent,
// or a turn still going on, the run ended badly. After a requested stop any status will do, even
// none, provided that the turn was finished or interrupted.
bool endedWell(const LiveSession& session)
{
    const TurnPhase phase = session.slot.agent->tracker.phase;
    return session.runtime.isReady && session.firstPrompt.empty() && !session.failure &&
           (*session.exit == 0 || session.slot.stopRequested) &&
           (phase == TurnPhase::Finished || phase == TurnPhase::Interrupted);
}

std::string whyItEnded(LiveSession& session)
{
    if (endedWell(session))
        return "";
    // From the most exact reason to the least: the refusal at the start, then what the agent wrote
    // to stderr, then a general message.
    if (!session.startRefusal.empty())
        return session.startRefusal;
    const std::string& said = agentStderrTail(session);
    return said.empty() ? launchFailureMessage(session) : said;
}

Outcome tellExit(LiveServices& services, LiveSession& session)
{
    if (session.isEndTold || session.slot.ended)
        return {};
    const std::string reason = whyItEnded(session);
    const ExitStatus status = *session.exit;
    ProviderRecord record{.provider = session.runtime.kind,
                          .kind = ProviderRecordKind::Status,
                          .sessionId = session.runtime.conversation,
                          .exitStatus = status, // in the midst of a turn it belongs to that
                          .name = status ? "exited" : "host_stopped"};
    if (!reason.empty())
        record.text = reason;
    // What the store refuses for good must not keep the run from ending.
    if (const Outcome recorded = recordProviderIncident(services, session, "korvo-provider-exit", record);
        !recorded && isStorageTrouble(recorded.error()))
        return recorded;
    // Also reached when the record was refused for a reason other than storage trouble, so that it
    // isn't tried again.
    session.isEndTold = true;
    return {};
}

// What the guardian has left behind is removed from the disk, which can take its time.
Outcome releaseGuardian(const LiveServices& services, const core::IncarnationId& run)
{
    // The run is captured by value, because a worker may get to it after the session is gone.
    const auto release = [credentials = services.credentials, run]() -> Outcome {
        RunGuardians guardians;
        return credentials.empty() ? guardians.forget(run) : releaseSessionGuardian(guardians, credentials, run);
    };
    // Without workers the removal happens here and its error stops the closing. With them, just a
    // failure to submit does; an error in the removal itself is logged later.
    if (!services.workers)
        return release();
    // What remains is found at the next start of the host.
    return services.workers->submit(WorkerLane::Projects, release, [](const Outcome& released) {
        if (!released)
            logHostEvent({.kind = HostEventKind::providerFailure,
                          .operation = Method::SessionStop,
                          .failure = errorCategory(released.error())});
    });
}

void writeExitEventLine(const LiveSession& session)
{
    const ExitStatus status = *session.exit;
    const ExitInfo info = exitReason(session.slot, status);
    noteHostEventKind(HostEventKind::exit);
    // A run that ended without a code is logged with the value -1.
    korvo_host_log(fmt::format(R"({{"event":"exit","operation":"session.stop","correlation":"{}","failure":"none",)"
                               R"("value":{},"ended_by":"{}","observed_bytes":{},"limit_bytes":{}}})"
                               "\n",
                               session.slot.correlation.text(), status.value_or(-1), korvo::nameOf(info.reason),
                               info.observed, info.limit));
}

} // namespace

Result<bool> closeLiveSession(LiveServices& services, LiveSession& session)
{
    // An exit alone isn't enough: while the connection is there, the closing waits.
    if (!session.exit || session.connection)
        return false;
    TRY(tellExit(services, session));
    TRY(settleLaunchCommand(services, session));
    if (hasOpenInput(session))
        return false;
    // A copy, so that the calls after endSession name the same run, whatever became of the slot.
    const core::SessionTarget target = session.slot.target;
    TRY(endSession(services.store, session.slot, *session.exit, TRY(momentOf(services)).milliseconds));

    // Comes after the stored end: if the host stops between the two, the run is already recorded
    // as ended and only the guardian is left over.
    TRY(releaseGuardian(services, target.incarnation));
    services.processes.remove({target.session, target.incarnation});
    writeExitEventLine(session);
    services.sessionChanged(target);
    services.attentionChanged(target);
    return true;
}

} // namespace korvo::host
