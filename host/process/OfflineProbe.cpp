#include "host/process/OfflineProbe.h"

#include "host/process/OwnProgram.h"

#include <cerrno>
#include <memory>
#include <seccomp.h>
#include <unistd.h>

namespace korvo::host {
namespace {

// Pairs of sockets stay allowed: they lead nowhere, and programs talk to their own children through them.
bool denySockets()
{
    const std::unique_ptr<void, void (*)(scmp_filter_ctx)> filter(seccomp_init(SCMP_ACT_ALLOW), seccomp_release);
    if (!filter)
        return false;
    // io_uring opens sockets by itself, past every filter of system calls.
    for (const int call : {SCMP_SYS(socket), SCMP_SYS(io_uring_setup)})
        if (seccomp_rule_add(filter.get(), SCMP_ACT_ERRNO(EACCES), call, 0) != 0)
            return false;
    return seccomp_load(filter.get()) == 0;
}

} // namespace

void korvo_host_probe_exec(const std::vector<std::string>& arguments)
{
    if (arguments.empty() || !arguments[0].starts_with('/') || !denySockets())
        return;
    ::execv(arguments[0].c_str(), pointersTo(arguments).data());
}

} // namespace korvo::host
