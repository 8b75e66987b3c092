#include "host/process/guardian/Walls.h"

namespace korvo::host {

bool isWallProgram(const ProcessSnapshot& process)
{
    return korvo_host_process_name(process.identity.id) == "bwrap";
}

} // namespace korvo::host
