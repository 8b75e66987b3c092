#pragma once

#include "core/records/provider/ProviderRecord.h"

namespace korvo::core {

// What a record says of an earlier question or approval, which it belongs to instead of having an item of its own.
enum class RequestReply : std::uint8_t {
    None,
    Ended,    // decided, or gone without a decision
    Sent,     // the answer is on its way to the agent
    Rejected, // the agent didn't take it: the request is open again
};

inline RequestReply requestReply(const ProviderRecord& record)
{
    if (record.kind == ProviderRecordKind::ApprovalCancelled)
        return RequestReply::Ended;
    if (record.kind != ProviderRecordKind::Control)
        return RequestReply::None;
    if (record.controlStatus == ControlStatus::Success || record.controlStatus == ControlStatus::Cancelled)
        return RequestReply::Ended;
    if (record.requestId && record.controlStatus == ControlStatus::Request && record.toolStatus == ToolStatus::Running)
        return RequestReply::Sent;
    if (record.requestId && record.controlStatus == ControlStatus::Failed && record.toolStatus == ToolStatus::Failed)
        return RequestReply::Rejected;
    return RequestReply::None;
}

// The agent's confirmation of a decision. It may come after the request was withdrawn or closed, and then it holds.
inline bool confirmsDecision(const ProviderRecord& record)
{
    return record.kind == ProviderRecordKind::Control && record.controlStatus == ControlStatus::Success &&
           record.outcome && isDecision(*record.outcome);
}

// How a request ended that nobody decided.
inline bool wentUndecided(const std::optional<RequestOutcome>& outcome)
{
    return outcome && !isDecision(*outcome);
}

} // namespace korvo::core
