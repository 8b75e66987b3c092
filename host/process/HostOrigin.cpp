/*
 * Notes the host's ancestors by climbing from its own process to parent after parent, and stops
 * before a service manager.
 */
#include "host/process/HostOrigin.h"

#include "host/platform/Ancestry.h"
#include "host/platform/Peers.h"

#include <unistd.h>

namespace korvo::host {

constexpr std::size_t mostAncestors = 16;

HostOrigin recordHostOrigin()
{
    HostOrigin origin{.hasOwnGroup = korvo_host_origin_begin()};
    const auto self = korvo_host_process_snapshot(::getpid());
    if (!self) {
        origin.isComplete = false;
        return origin;
    }
    Ancestry line(*self);
    // Reaching process 1, a parent of 0 or 16 ancestors is a regular end. Only a process that
    // can't be looked at makes the record incomplete.
    while (line.process().parent > 1 && origin.ancestors.size() < mostAncestors) {
        if (!line.up()) {
            origin.isComplete = false;
            break;
        }
        if (isServiceManager(line.process()))
            break;
        origin.ancestors.push_back(line.process());
    }
    return origin;
}

} // namespace korvo::host
