#include "host/process/SessionProcess.h"

#include "host/platform/ErrorOutput.h"

#include <cerrno>

namespace korvo::host {

Result<Spawned> spawnSessionProcess(const SessionStart& start, std::optional<std::size_t> errorPlace)
{
    if (errorPlace)
        korvo_host_agent_stderr_collect(*errorPlace);
    errno = 0;
    auto spawned = korvo_host_spawn_session(start);
    if (!spawned && spawned.error() == Error::SystemResources && (errno == EMFILE || errno == ENFILE))
        return Error::SystemFdQuotaExceeded;
    return spawned;
}

} // namespace korvo::host
