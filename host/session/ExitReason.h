#pragma once

#include "base/RecordNames.h"

#include <string>

namespace korvo::host {

struct SessionSlot;

// How a process ended: its status, with 128 and the signal's number for one that a signal ended. None when nobody saw
// it.
using ExitStatus = std::optional<std::int32_t>;

enum class ExitReason : std::uint8_t {
    Exited,
    ExitError,
    StopRequested,
    KillRequested,
    Signal,
    LaunchFailed,
    ProviderLineLimit,
    ProviderLimit,
    ProviderUnqualified,
    ProviderProtocol,
    ProviderClosed,
    AccountCapacity,
    HostStopped
};

constexpr auto names(Enumeration<ExitReason>)
{
    return enumeration<ExitReason>({{"exited", ExitReason::Exited},
                                    {"exit_error", ExitReason::ExitError},
                                    {"stop_requested", ExitReason::StopRequested},
                                    {"kill_requested", ExitReason::KillRequested},
                                    {"signal", ExitReason::Signal},
                                    {"launch_failed", ExitReason::LaunchFailed},
                                    {"provider_line_limit", ExitReason::ProviderLineLimit},
                                    {"provider_limit", ExitReason::ProviderLimit},
                                    {"provider_unqualified", ExitReason::ProviderUnqualified},
                                    {"provider_protocol", ExitReason::ProviderProtocol},
                                    {"provider_closed", ExitReason::ProviderClosed},
                                    {"account_capacity", ExitReason::AccountCapacity},
                                    {"host_stopped", ExitReason::HostStopped}});
}

struct ExitInfo {
    ExitReason reason;
    std::int64_t observed = 0; // bytes, where a limit was passed
    std::int64_t limit = 0;
    std::string detail = {}; // the error's name
};

// The first reason that applies: what kept the program from starting, what the host ended it for, what was asked for,
// and last how it ended by itself.
ExitInfo exitReason(const SessionSlot& slot, ExitStatus status);

} // namespace korvo::host
