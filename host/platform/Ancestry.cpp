#include "host/platform/Ancestry.h"

#include "host/platform/Peers.h"

namespace korvo::host {

bool Ancestry::up()
{
    const auto parent = korvo_host_process_snapshot(process_.parent);
    const auto again = korvo_host_process_snapshot(process_.identity.id);
    if (!parent || !again || again->identity != process_.identity || again->parent != process_.parent)
        return false;
    process_ = *parent;
    return true;
}

bool isServiceManager(const ProcessSnapshot& process)
{
    return process.identity.id <= 1 || controlGroupOf(process.identity.id).ends_with("/init.scope");
}

std::optional<ProcessIdentity> topAncestor(const ProcessSnapshot& process)
{
    Ancestry ancestry(process);
    for (int level = 0; level < Ancestry::longest; ++level) {
        const ProcessSnapshot top = ancestry.process();
        if (top.parent > 1 && !ancestry.up())
            return std::nullopt;
        if (top.parent <= 1 || isServiceManager(ancestry.process()))
            return top.identity == process.identity ? std::nullopt : std::optional(top.identity);
    }
    return std::nullopt;
}

} // namespace korvo::host
