/*
 * Drives a session forward in small steps that can be repeated. One step completes the start,
 * notices the exit, enforces the deadlines, talks to the agent and tries to close the session.
 * What is done is noted in the session, so a step after an error goes on from there. nextStep
 * reads the same deadline fields to say when to come back, so a deadline added to one of the two
 * must be added to the other.
 */
#include "host/live/SessionStep.h"

#include "host/live/InputDelivery.h"
#include "host/live/LaunchSettlement.h"
#include "host/live/LiveServices.h"
#include "host/live/LiveSession.h"
#include "host/live/OwnLines.h"
#include "host/live/ProviderIncident.h"
#include "host/live/SessionClosing.h"
#include "host/live/SpawnCompletion.h"
#include "host/live/delivery/AskedControls.h"
#include "host/live/delivery/SessionInput.h"
#include "host/live/output/AgentOutputReader.h"
#include "host/live/output/ProtocolFailure.h"
#include "host/process/ProcessControl.h"
#include "host/process/guardian/GuardianHandles.h"
#include "host/provider/acp/SettingChanges.h"

namespace korvo::host {
namespace {

constexpr std::int64_t openingPatience = seconds(30);
constexpr std::int64_t closedPatience = seconds(1);
constexpr std::int64_t reapInterval = milliseconds(20);
constexpr std::int64_t killPatience = seconds(5);

// What an agent leaves running whose guardian died without a word.
Outcome containLostAgent(const LiveServices& services, const LiveSession& session)
{
    const core::IncarnationId& run = session.slot.target.incarnation;
    // Without the secret no key for the run can be made, so nothing is contained and the exit is
    // still noted.
    if (!services.guardianSecret)
        return {};
    return korvo_host_guardian_contain(run, guardianIncarnationKey(services.guardianSecret->bytes(), run));
}

// Works in two stages. First the guardian is reaped and the result kept in session.reaped, then a
// lost agent is contained and session.exit set. If containing fails, the next step repeats that
// part without reaping a second time.
Outcome noticeExit(const LiveServices& services, LiveSession& session)
{
    if (!session.mayHaveEnded || session.exit)
        return {};
    constexpr int unseen = 255; // somebody else has waited for it
    if (!session.reaped) {
        // There are three answers: an error, success without a status while something still runs,
        // and success with one. ProviderExited is the one error that counts as an end, with the
        // status unseen.
        const auto status = korvo_host_reap(session.guardian);
        if (!status && status.error() != Error::ProviderExited)
            return status.error(); // it may still run: only the next try can tell
        if (status && !*status)
            return {}; // something of it still runs
        session.reaped = status ? **status : unseen;
        // A reaped process number can be given to another process, so it must not be signalled any
        // more. Zero makes controlSessionProcess refuse.
        session.guardian = 0;
    }
    if (*session.reaped < 0 || *session.reaped == unseen)
        TRY(containLostAgent(services, session));
    // Tells an end without a code from no end at all: -9 sets session.exit to an empty ExitStatus,
    // while 0 and 255 are kept as codes. A bare nullopt assigned here would mean that the agent
    // hasn't ended.
    session.exit = *session.reaped >= 0 ? ExitStatus(*session.reaped) : std::nullopt;
    session.output->close();
    return {};
}

// Its guardian was told so.
bool mustBeKilled(const LiveSession& session)
{
    return session.slot.killRequested || session.failure;
}

// An agent can stop its guardian again and again, which then never gets to obey.
void overruleGuardian(LiveSession& session, std::int64_t now)
{
    // The first call that finds a kill due just starts the clock. Seen at 10 s, the guardian is
    // overruled at 15 s and again at 20 s, for as long as no exit is noticed.
    if (mustBeKilled(session) && session.overruledAt == 0)
        session.overruledAt = now + killPatience;
    if (session.overruledAt == 0 || now < session.overruledAt)
        return;
    session.overruledAt = now + killPatience;
    if (!korvo_host_guardian_exit_status(session.guardian)) // it only keeps the agent's last words
        (void)korvo_host_guardian_overrule(session.guardian).has_value(); // one that can't be reached has ended
}

// The deadlines start at zero, which means not set, and are armed by the first step that finds
// their condition. Kills come first, since they still apply after a failure; the waits for
// readiness and for the end don't.
Outcome enforceDeadlines(LiveServices& services, LiveSession& session, std::int64_t now)
{
    if (session.exit)
        return {};
    if (session.killedAt != 0 && now >= session.killedAt) {
        session.killedAt = 0;
        // Armed here because an overdue stop sets neither killRequested nor failure. A stop at 10
        // s thus leads to a kill at 12 s and to overruling at 17 s.
        session.overruledAt = now + killPatience;
        (void)korvo_host_kill(session.guardian).has_value(); // one that can't be reached has ended
    }
    overruleGuardian(session, now);
    if (session.failure)
        return {};
    if (!session.runtime.isReady && session.readyBy == 0)
        session.readyBy = now + openingPatience;
    if (!session.runtime.isReady && now >= session.readyBy)
        return stopOnProtocolFailure(services, session,
                                     {.stage = FailureStage::Transport,
                                      .reason = FailureReason::Incomplete,
                                      .error = std::string(errorName(Error::ProviderProbeTimeout))});
    // A closed connection usually means that the agent is ending. It gets a second to do so before
    // this counts as a failure.
    if (!session.connection && session.endsBy == 0)
        session.endsBy = now + closedPatience;
    // An agent whose end its guardian has noticed needs no help.
    if (!session.connection && now >= session.endsBy && !korvo_host_guardian_exit_status(session.guardian))
        return stopOnProtocolFailure(
            services, session,
            {.stage = FailureStage::Closed, .error = std::string(errorName(Error::Disconnected))}, true);
    return {};
}

Outcome tellUnreviewedVersion(LiveServices& services, LiveSession& session)
{
    const AgentRuntime& runtime = session.runtime;
    if (!session.slot.agent->unqualified || session.isVersionTold || !runtime.isReady || runtime.isStopping)
        return {};
    const std::string notice =
        fmt::format("{} {} is newer than the version Korvo reviewed ({}). It runs unqualified. Korvo refuses "
                    "unsupported requests and stops if it cannot verify what the agent did.",
                    runtime.protocol().name, runtime.version, runtime.reviewedVersion);
    const ProviderRecord record{.provider = runtime.kind,
                                .kind = ProviderRecordKind::Status,
                                .sessionId = runtime.conversation,
                                .scope = ProviderRecordScope::Session,
                                .name = "provider_unqualified",
                                .text = notice};
    TRY(recordProviderIncident(services, session, "korvo-provider-qualification", record));
    // Set after the record is stored, so that a failed attempt is made again at the next step.
    session.isVersionTold = true;
    return {};
}

// Nobody knows then how the agent is set: its command is in doubt, and the person can take note of that and go on.
Outcome giveUpSetting(LiveServices& services, LiveSession& session, std::int64_t now)
{
    if (session.settingAnsweredBy == 0 || now < session.settingAnsweredBy)
        return {};
    const core::SessionTarget& target = session.slot.target;
    // There may be no such command any more; then just the deadline is cleared. The deadline goes
    // last, so an error from the store leaves it in place and the next step tries again.
    if (const auto command = TRY(acp::readBarrier(services.store, target.incarnation))) {
        TRY(setCommandState(services.store, *command, CommandState::Uncertain));
        services.sessionChanged(target);
    }
    session.settingAnsweredBy = 0;
    return {};
}

// The host's half of the conversation.
Outcome pumpProvider(LiveServices& services, LiveSession& session, std::int64_t now)
{
    // Own lines come before new input, because they can't be written while a delivery is under
    // way. The other way round, a delivery begun here would hold them back.
    TRY(writeOwnLines(services, session));
    TRY(settleLaunchCommand(services, session));
    TRY(tellUnreviewedVersion(services, session));
    TRY(giveUpSetting(services, session, now));
    return stepSessionInput(services, session, now);
}

} // namespace

Result<bool> stepLiveSession(LiveServices& services, LiveSession& session, std::int64_t now)
{
    if (session.isStarting())
        TRY(completeSessionSpawn(services, session, now));
    // Asked again because the call above may have changed the answer. While the start is undecided
    // there is neither an exit to look for nor an agent to talk to.
    if (session.isStarting())
        return false;
    TRY(noticeExit(services, session));
    // A failed launch has no agent to greet or to hold to deadlines. What is left is to carry out
    // the controls and close.
    if (session.slot.launchFailed) {
        TRY(carryOutControls(services, session)); // stops that were asked for while it was starting
    } else {
        TRY(enforceDeadlines(services, session, now));
        TRY(pumpProvider(services, session, now));
    }
    return closeLiveSession(services, session);
}

// Gives the earliest deadline that applies in the session's present state, or none if only an
// event can move it on. The early returns follow those of the step: a deadline that the step would
// ignore must not wake it, or it would be woken again and again for nothing.
std::optional<std::int64_t> nextStep(const LiveSession& session, std::int64_t now)
{
    std::optional<std::int64_t> next;
    const auto consider = [&](std::optional<std::int64_t> time) {
        // Zero means not set. Taken as a time, it would always be the earliest.
        if (time && *time != 0)
            next = std::min(next.value_or(*time), *time);
    };
    if (session.isStarting()) {
        consider(session.startDeadline);
        return next;
    }
    if (session.exit) {
        consider(inputDeadline(session));
        return next;
    }
    consider(session.killedAt);
    // A kill that is due but has no deadline yet asks for a step at once, since it is the step
    // that arms it.
    consider(mustBeKilled(session) && session.overruledAt == 0 ? now : session.overruledAt);
    consider(session.settingAnsweredBy);
    // Polls every 20 ms while an end is suspected, until the guardian can be reaped.
    if (session.mayHaveEnded)
        consider(now + reapInterval);
    // After a failure enforceDeadlines stops at the same point, so the deadlines below no longer
    // count.
    if (session.failure)
        return next;
    if (!session.runtime.isReady)
        consider(session.readyBy);
    if (!session.connection)
        consider(session.endsBy);
    consider(inputDeadline(session));
    consider(session.output->pieceDue());
    return next;
}

} // namespace korvo::host
