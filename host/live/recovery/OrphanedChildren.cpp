/*
 * Ends running agents whose chain of parents leads up to a session run that has ended. For a live
 * session with a parent, `isOrphaned` climbs the stored links until it meets one marked to
 * outlive, a session without a parent, or a parent that isn't live, for which the store decides.
 * The live sessions have to be filled in before this is called.
 */
#include "host/live/recovery/OrphanedChildren.h"

#include "database/Store.h"
#include "host/live/LiveSessions.h"
#include "host/live/SessionControl.h"
#include "host/session/SessionFamily.h"

namespace korvo::host {
namespace {

// Links that form a circle end in `CorruptStorage` this way, and not in an endless climb.
constexpr int mostLevels = 9;

constexpr Sql hasEndedRun = "SELECT EXISTS(SELECT 1 FROM sessions WHERE id=? AND incarnation=? AND state='ended')";

Result<bool> isOrphaned(LiveSessions& sessions, const core::SessionTarget& target)
{
    Store& store = sessions.services().store;
    SessionId child = target.session;
    for (int level = 0; level < mostLevels; ++level) {
        const auto link = TRY(readSessionParent(store, child));
        if (!link || link->outlive)
            return false;
        // Not being live isn't enough: a parent whose guardian is silent is still stored as
        // running, and its child is left alone.
        if (!sessions.find({target.host, link->parent, link->parentIncarnation}))
            return TRY(store.queryInteger(hasEndedRun, link->parent.text(), link->parentIncarnation.text())) != 0;
        child = link->parent;
    }
    return Error::CorruptStorage;
}

} // namespace

Outcome stopOrphanedChildAgents(LiveSessions& sessions)
{
    for (LiveSession* const session : sessions.all()) {
        if (!session->slot.hasParent)
            continue;
        const auto orphaned = isOrphaned(sessions, session->slot.target);
        // Damaged links concern one session, so it's passed over and the others still get their
        // turn.
        if (!orphaned && orphaned.error() != Error::CorruptStorage)
            return orphaned.error();
        if (orphaned && *orphaned)
            (void)controlSessionProcess(*session, ProcessControl::Kill).has_value(); // it may have ended by itself
    }
    return {};
}

} // namespace korvo::host
