/*
 * Turns what is known of an ended process into one reason. The slot's flags and the agent's
 * failure are looked at first, because a process that the host ended leaves a status too, and that
 * would tell only how it died. The status decides when the slot holds none of them.
 */
#include "host/session/ExitReason.h"

#include "host/session/SessionSlot.h"

namespace korvo::host {
namespace {

constexpr std::int64_t longestProviderLine = 1'048'576;

ExitInfo failureReason(const AgentState& agent, const AgentFailure& failure)
{
    switch (failure.kind) {
    case AgentFailure::Kind::Capacity:
        return {.reason = ExitReason::AccountCapacity, .detail = failure.error};
    case AgentFailure::Kind::Closed:
        return {.reason = ExitReason::ProviderClosed, .detail = failure.error};
    case AgentFailure::Kind::Limit:
        // The kind doesn't tell which limit was passed, so the error's name does. Any other limit
        // is reported with a limit of 0.
        if (failure.error == errorName(Error::ProviderLineLimit))
            return {ExitReason::ProviderLineLimit, failure.observed, longestProviderLine, failure.error};
        return {ExitReason::ProviderLimit, failure.observed, 0, failure.error};
    case AgentFailure::Kind::Protocol:
        break;
    }
    return {.reason = agent.unqualified ? ExitReason::ProviderUnqualified : ExitReason::ProviderProtocol,
            .detail = failure.error};
}

ExitReason statusReason(ExitStatus status)
{
    // No status and a negative one are treated alike.
    if (!status || *status < 0)
        return ExitReason::HostStopped;
    if (*status == 0)
        return ExitReason::Exited;
    if (*status == 127) // what a shell says of a program that it can't find
        return ExitReason::LaunchFailed;
    // 137 is 128 + 9 and gives Signal, as does 192; 128 itself and 193 give ExitError.
    return *status > 128 && *status <= 128 + 64 ? ExitReason::Signal : ExitReason::ExitError;
}

} // namespace

ExitInfo exitReason(const SessionSlot& slot, ExitStatus status)
{
    if (slot.launchFailed)
        return {.reason = ExitReason::LaunchFailed};
    if (slot.agent && slot.agent->failure)
        return failureReason(*slot.agent, *slot.agent->failure);
    if (slot.killRequested)
        return {.reason = ExitReason::KillRequested};
    if (slot.stopRequested)
        return {.reason = ExitReason::StopRequested};
    return {.reason = statusReason(status)};
}

} // namespace korvo::host
