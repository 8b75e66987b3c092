/*
 * Derives what clients show from the statuses, outcomes and exit codes of an item, and stores
 * nothing. The step of a tool comes from its status, corrected by the exit code, and that of a
 * request from whether it is pending and then from its outcome. An empty optional means that there
 * is nothing to show. The reasons are views into the item or of a constant, so they last no longer
 * than the item's texts.
 */
#include "core/records/items/ItemStates.h"

#include <limits>

namespace korvo::core {
namespace {

constexpr std::string_view noReason = "The original host review reason is unavailable.";

// A program that ended by a signal of the person's has neither succeeded nor failed.
StepState stateAfter(std::int32_t exitCode)
{
    // Shells report a program ended by a signal as 128 plus its number: 130 for SIGINT, 137 for
    // SIGKILL and 143 for SIGTERM.
    switch (exitCode) {
    case 0: return StepState::Succeeded;
    case 128 + 2:
    case 128 + 9:
    case 128 + 15: return StepState::Stopped;
    default: return StepState::Failed;
    }
}

std::optional<StepState> toolState(ToolStatus status, std::optional<std::int32_t> exitCode)
{
    switch (status) {
    case ToolStatus::Pending:
    case ToolStatus::Running: return StepState::Running;
    // Without a code Completed counts as success, but a code of 2 makes it Failed.
    case ToolStatus::Completed: return stateAfter(exitCode.value_or(0));
    case ToolStatus::Failed:
        // A code can turn Failed into Stopped but not into success, so 0 stays Failed.
        return exitCode && stateAfter(*exitCode) == StepState::Stopped ? StepState::Stopped : StepState::Failed;
    case ToolStatus::Denied: return StepState::Denied;
    case ToolStatus::Interrupted:
    case ToolStatus::Unknown: return StepState::Stopped;
    }
    return std::nullopt;
}

std::optional<StepState> outcomeState(RequestOutcome outcome)
{
    if (outcome == RequestOutcome::Denied)
        return StepState::Denied;
    return isDecision(outcome) ? StepState::Succeeded : StepState::Stopped;
}

} // namespace

std::optional<StepState> stepState(const ItemValue& value, bool pending)
{
    using enum ProviderRecordKind;
    const std::optional<std::int32_t> exitCode = shownExitCode(value);
    switch (value.kind) {
    case ToolCall:
    case ToolResult:
    case FileEdit:
    case Command: return value.toolStatus ? toolState(*value.toolStatus, exitCode) : std::nullopt;
    case Question:
    case Approval:
        // Here pending goes before the outcome, while in requestState the outcome goes first.
        if (pending)
            return StepState::Waiting;
        return value.outcome ? outcomeState(*value.outcome) : std::nullopt;
    case Status: return exitCode ? std::optional(stateAfter(*exitCode)) : std::nullopt;
    default: return std::nullopt;
    }
}

std::optional<RequestState> requestState(const ItemValue& value, bool pending)
{
    if (!value.isRequest())
        return std::nullopt;
    // Asked before the other outcomes, which are told apart only as decisions or not.
    if (value.outcome == RequestOutcome::Withdrawn)
        return RequestState::Withdrawn;
    if (value.outcome)
        return isDecision(*value.outcome) ? RequestState::Decided : RequestState::Closed;
    if (!pending)
        return RequestState::Closed;
    if (!value.answerDelivery)
        return RequestState::Waiting;
    return value.answerDelivery == AnswerDelivery::Sent ? RequestState::AnswerSent : RequestState::AnswerRejected;
}

std::optional<std::int32_t> shownExitCode(const ItemValue& value)
{
    // A code of 0 is present too, and hides an exit status of 1.
    return value.exitCode ? value.exitCode : value.exitStatus;
}

std::optional<ItemNotice> shownNotice(const ItemValue& value)
{
    constexpr std::int64_t latest = std::numeric_limits<std::int64_t>::max();
    if (!value.notice)
        return std::nullopt;
    const ProviderNotice& notice = *value.notice;
    ItemNotice shown{.reason = notice.reason, .recovery = notice.recovery};
    // Seconds become milliseconds. The limit is divided beforehand, so a time too large for the
    // product is left out instead of overflowing.
    if (notice.resetsAt && *notice.resetsAt <= latest / 1000)
        shown.resetsAt = *notice.resetsAt * 1000;
    // The delay counts from the item's first known time. A delay of 500 is added only to a time of
    // at most latest - 500, so that the sum fits.
    if (notice.retryDelay && value.admittedAt &&
        *value.admittedAt <= static_cast<std::uint64_t>(latest - *notice.retryDelay))
        shown.retryAt = static_cast<std::int64_t>(*value.admittedAt + *notice.retryDelay);
    return shown;
}

std::string_view shownReviewReason(const ItemValue& value)
{
    // A risk or a reason for it explains the approval already, so the notice appears only when
    // both are missing too.
    const bool isMissing = value.kind == ProviderRecordKind::Approval && !value.risk && value.riskReason.empty() &&
                           value.reviewReason.empty();
    return isMissing ? noReason : value.reviewReason.view();
}

std::string_view shownRiskReason(const ItemValue& value)
{
    return value.kind == ProviderRecordKind::Approval && value.riskReason.empty() ? noReason : value.riskReason.view();
}

} // namespace korvo::core
