/*
 * Signals the guardian of a session and notes in the session what was asked of it. stopAgent adds
 * a deadline, by which a polite stop turns into a kill elsewhere.
 */
#include "host/live/SessionControl.h"

#include "host/live/InputDelivery.h"
#include "host/live/LiveSession.h"
#include "host/process/ProcessControl.h"

namespace korvo::host {
namespace {

constexpr std::int64_t stopPatience = seconds(2);

} // namespace

Outcome controlSessionProcess(LiveSession& session, ProcessControl control)
{
    if (session.guardian <= 0)
        return Error::SessionFailed;
    const bool isKill = control == ProcessControl::Kill;
    // The flags below are set after the signal went out, so an error leaves the session as it was.
    TRY(isKill ? korvo_host_kill(session.guardian) : korvo_host_stop(session.guardian));
    (isKill ? session.slot.killRequested : session.slot.stopRequested) = true;
    session.runtime.isStopping = true;
    return {};
}

Outcome stopAgent(LiveSession& session, std::int64_t now)
{
    // The deadline also marks that a stop is under way. Asked at 10 s it stands at 12 s, and
    // asking again doesn't move it.
    if (session.killedAt != 0)
        return {};
    TRY(controlSessionProcess(session, ProcessControl::Stop));
    session.killedAt = now + stopPatience;
    return {};
}

} // namespace korvo::host
