#include "host/live/LiveServices.h"

namespace korvo::host {

Result<Moment> momentOf(const LiveServices& services)
{
    return Moment{.monotonic = services.loop.now(), .milliseconds = TRY(services.clock.unixMilliseconds())};
}

} // namespace korvo::host
