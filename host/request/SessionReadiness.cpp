/*
 * Sorts methods by what they need of a session: a committed launch, readiness for input, both, or
 * nothing.
 */
#include "host/request/SessionReadiness.h"

namespace korvo::host {

bool mustWait(Method method, const SessionProgress& session)
{
    const bool cannotTakeInput = session.startUnfinished && !session.hasProcess && !session.stopping;
    switch (method) {
    case Method::SessionStop:
    case Method::SessionKill:
    case Method::SessionResize:
    case Method::TerminalGeometry: return session.launchUncommitted;
    case Method::SessionInterrupt: return session.launchUncommitted || cannotTakeInput;
    // These don't look at `launchUncommitted`, so they wait during such a launch only if
    // `startUnfinished` is set too.
    case Method::SessionInput:
    case Method::SessionMessage:
    case Method::SessionConfigure:
    case Method::SessionAnswer:
    case Method::SessionApprove:
    case Method::SessionDeny:
    case Method::SessionPermission: return cannotTakeInput;
    // A new method never waits until it is listed above.
    default: return false;
    }
}

} // namespace korvo::host
