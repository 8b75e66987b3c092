#include "host/live/LiveSession.h"

#include "host/live/InputDelivery.h"
#include "host/live/LiveServices.h"
#include "host/live/delivery/AskedControls.h"
#include "host/live/output/AgentOutputReader.h"

namespace korvo::host {

LiveSession::LiveSession() : output(std::make_unique<AgentOutputReader>()) {}
LiveSession::~LiveSession() = default;

Result<Moment> momentOf(const LiveServices& services)
{
    return Moment{.monotonic = services.loop.now(), .milliseconds = TRY(services.clock.unixMilliseconds())};
}

} // namespace korvo::host
