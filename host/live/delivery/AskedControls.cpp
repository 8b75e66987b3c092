/*
 * Passes stops and kills that commands have asked for on to a session's process and stores what
 * became of them. They wait in session.controls and are taken from the front, so one that isn't on
 * disk yet holds back those behind it. After a takeover the list is filled again from the commands
 * table.
 */
#include "host/live/delivery/AskedControls.h"

#include "database/Store.h"
#include "host/live/LiveServices.h"
#include "host/live/LiveSession.h"

namespace korvo::host {
namespace {

constexpr Sql selectAccepted = "SELECT id,op,state FROM commands WHERE session=? AND incarnation=? AND op IN "
                               "('session.stop','session.kill') AND state IN ('uncertain','dispatched')";

void carryOut(LiveSession& session, AskedControl& asked)
{
    // Once tried, an entry is no longer Pending. If storing its state fails it stays in the list,
    // and the next call stores the result without signalling the process twice.
    if (asked.state == CommandState::Pending)
        asked.state = controlSessionProcess(session, asked.control) ? CommandState::Dispatched : CommandState::Failed;
}

} // namespace

Outcome carryOutControls(LiveServices& services, LiveSession& session)
{
    while (!session.controls.empty() && services.durability.isDurableOrWake(session.controls.front().after)) {
        AskedControl& asked = session.controls.front();
        carryOut(session, asked);
        TRY(setCommandState(services.store, asked.command, asked.state));
        // Taken out first, because erasing destroys the entry that `asked` refers to.
        const std::string command = std::move(asked.command);
        session.controls.erase(session.controls.begin());
        services.commandSettled(command);
    }
    return {};
}

void carryOutLostControls(LiveSession& session)
{
    for (AskedControl& asked : session.controls)
        carryOut(session, asked);
}

Outcome takeUpControls(Store& store, LiveSession& session)
{
    const std::string id = session.slot.target.session.text();
    const std::string incarnation = session.slot.target.incarnation.text();
    auto accepted = TRY(store.prepare(selectAccepted, id, incarnation));
    while (TRY(accepted.step())) {
        const bool isKill = accepted.columnText(1) == methodName(Method::SessionKill);
        (isKill ? session.slot.killRequested : session.slot.stopRequested) = true;
        session.runtime.isStopping = true;
        // A dispatched one was carried out before, so it only restores the flags above.
        if (accepted.columnText(2) == nameOf(CommandState::Uncertain))
            session.controls.push_back({.command = std::string(accepted.columnText(0)),
                                        .control = isKill ? ProcessControl::Kill : ProcessControl::Stop});
    }
    return {};
}

} // namespace korvo::host
