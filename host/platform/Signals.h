#pragma once

#include "base/Result.h"

#include <sys/types.h>

// How the host is asked to stop: by SIGTERM, SIGINT or SIGHUP, which only raise a flag, or by the end of the program
// that started it.
namespace korvo::host {

// From now on those signals stop nothing by themselves. A call that blocks returns with EINTR. `SignalSetupFailed`.
Outcome korvo_host_signals();

bool korvo_host_stopping();

// Readable for good once the host is stopping, for `EventLoop::watch`. -1 before `korvo_host_signals`.
int korvo_host_stop_descriptor();

// A launcher's blocked signals would otherwise stay blocked here.
Outcome korvo_host_reset_signal_mask(); // `SignalSetupFailed`

// Sends this process a SIGTERM when its parent ends, or at once if `parent` isn't its parent any more.
// `SignalSetupFailed` when nobody can watch it.
Outcome korvo_host_exit_with_parent(pid_t parent);

} // namespace korvo::host
