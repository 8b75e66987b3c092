#include "host/live/delivery/AskedControls.h"

#include "host/live/LiveServices.h"
#include "host/live/LiveSession.h"
#include "host/store/Store.h"

namespace korvo::host {

Outcome carryOutControls(LiveServices& services, LiveSession& session)
{
    while (!session.controls.empty() && services.durability.isDurableOrWake(session.controls.front().after)) {
        AskedControl& asked = session.controls.front();
        if (asked.state == CommandState::Pending)
            asked.state = controlSessionProcess(session, asked.control) ? CommandState::Dispatched : CommandState::Failed;
        TRY(setCommandState(services.store, asked.command, asked.state));
        const std::string command = std::move(asked.command);
        session.controls.erase(session.controls.begin());
        services.commandSettled(command);
    }
    return {};
}

} // namespace korvo::host
