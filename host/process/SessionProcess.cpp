#include "host/process/SessionProcess.h"

#include <cerrno>

namespace korvo::host {

Result<Spawned> spawnSessionProcess(const SessionStart& start)
{
    errno = 0;
    auto spawned = korvo_host_spawn_session(start);
    if (!spawned && spawned.error() == Error::SystemResources && (errno == EMFILE || errno == ENFILE))
        return Error::SystemFdQuotaExceeded;
    return spawned;
}

} // namespace korvo::host
