#include "host/live/recovery/AgentDrain.h"

#include "database/Store.h"
#include "host/live/InputDelivery.h"
#include "host/live/LiveSessions.h"
#include "host/live/SessionControl.h"
#include "host/live/delivery/SessionInput.h"
#include "host/platform/Sockets.h"
#include "host/process/guardian/GuardianHandles.h"
#include "host/session/BudgetHolds.h"

#include <cstdlib>

namespace korvo::host {
namespace {

constexpr std::int64_t patience = seconds(30);
constexpr std::int64_t writePatience = seconds(2); // with an agent that doesn't take what it is being told
constexpr std::int64_t guardianPatience = seconds(4);
constexpr std::int64_t pause = milliseconds(10);

// For the drain itself and for closing the store.
constexpr std::string_view moreTime = "EXTEND_TIMEOUT_USEC=35000000";

void kill(LiveSessions& sessions, LiveSession& session)
{
    if (session.slot.killRequested)
        return;
    (void)controlSessionProcess(session, ProcessControl::Kill).has_value(); // it may be ending by itself
    sessions.wake(session); // its guardian has only so much time for it
}

// Lets the loop go on until `done`, which is asked after each of its passes.
template <class Done>
Outcome runUntil(const LiveServices& live, std::int64_t longest, Error late, Done done)
{
    const std::int64_t until = live.clock.monotonicNanoseconds() + longest;
    while (!done()) {
        if (live.clock.monotonicNanoseconds() >= until)
            return late;
        TRY(live.loop.pass(pause));
    }
    return {};
}

// A session goes once its end is stored. After the disk has failed nothing is, and the next start finds it out.
bool hasGone(const LiveServices& live, const LiveSession& session)
{
    if (!live.durability.lost())
        return false;
    const auto status = korvo_host_guardian_status(session.slot.target.incarnation);
    return status && status->state != GuardianState::live;
}

bool canBeTakenOver(const LiveSession& session)
{
    return session.connection && session.runtime.isReady && session.isStartSettled && !session.runtime.isStopping &&
           !session.failure && !session.exit && korvo_host_guardian_managed(session.guardian) &&
           outlivesTheService(session.guardian);
}

bool isBeingEnded(const LiveSession& session)
{
    return session.slot.killRequested || session.slot.stopRequested || session.exit;
}

// Half a line would stand before whatever the next daemon says.
bool isAtRest(const LiveSession& session)
{
    return !isBeingEnded(session) && !hasOpenInput(session) && !session.own.isUnderWay();
}

// While no daemon runs nobody counts the time that an agent is allowed.
Outcome stopClocks(LiveSessions& sessions)
{
    const LiveServices& live = sessions.services();
    const std::int64_t now = TRY(momentOf(live)).seconds();
    auto change = TRY(Transaction::begin(live.store));
    for (const LiveSession* session : sessions.all())
        if (!session->slot.budget.since)
            TRY(stopGrantClock(live.store, session->slot.target.session, now));
    return change.commit();
}

} // namespace

Outcome drainForStop(LiveSessions& sessions)
{
    LiveServices& live = sessions.services();
    sessions.takeNoMore();
    korvo_host_notify(moreTime);
    TRY(runUntil(live, patience, Error::ShutdownStorageIncomplete, [&] {
        const auto all = sessions.all();
        std::ranges::for_each(all, [&](LiveSession* session) { kill(sessions, *session); });
        return std::ranges::all_of(all, [&](const LiveSession* session) { return hasGone(live, *session); });
    }));
    // Their files are being cleared away just now, so the list may be in disorder.
    return runUntil(live, guardianPatience, Error::HostAgentsNotDrained, [] {
        const auto left = korvo_host_guardian_list();
        return left && left->empty();
    });
}

Outcome handOverAgents(LiveSessions& sessions)
{
    LiveServices& live = sessions.services();
    sessions.takeNoMore();
    korvo_host_notify(moreTime);
    const std::int64_t inputsEnd = live.clock.monotonicNanoseconds() + writePatience;
    for (LiveSession* const session : sessions.all()) {
        if (!canBeTakenOver(*session)) {
            kill(sessions, *session);
            continue;
        }
        session->runtime.isStopping = true; // nothing new is begun
        if (session->delivery)
            session->delivery->deliverBy = std::min(session->delivery->deliverBy, inputsEnd);
        sessions.wake(*session);
    }
    TRY(runUntil(live, patience, Error::ShutdownStorageIncomplete, [&] {
        const auto all = sessions.all();
        if (live.clock.monotonicNanoseconds() >= inputsEnd)
            for (LiveSession* const session : all)
                if (session->own.isUnderWay())
                    kill(sessions, *session);
        return std::ranges::all_of(all, [](const LiveSession* session) { return isAtRest(*session); });
    }));
    return stopClocks(sessions);
}

bool agentsSurviveStop()
{
    const char* const wish = std::getenv("KORVO_SURVIVE_STOP");
    return wish && std::string_view(wish) == "1";
}

} // namespace korvo::host
