#pragma once

#include "core/records/items/ItemValue.h"

// What clients show of an item besides what its records say themselves.
namespace korvo::core {

enum class StepState : std::uint8_t { Running, Succeeded, Failed, Stopped, Denied, Waiting };
enum class RequestState : std::uint8_t { Waiting, AnswerSent, AnswerRejected, Decided, Withdrawn, Closed };

// A provider's notice with its times worked out, in milliseconds since 1970.
struct ItemNotice {
    ProviderLimitReason reason{};
    NoticeRecovery recovery{};
    std::optional<std::int64_t> resetsAt;
    std::optional<std::int64_t> retryAt;

    friend bool operator==(const ItemNotice&, const ItemNotice&) = default;
};

// `pending` is a question or approval that is still open.
std::optional<StepState> stepState(const ItemValue& value, bool pending);
std::optional<RequestState> requestState(const ItemValue& value, bool pending);

std::optional<std::int32_t> shownExitCode(const ItemValue& value);
std::optional<ItemNotice> shownNotice(const ItemValue& value);

// An approval always has reasons, even if only that its host's are missing.
std::string_view shownReviewReason(const ItemValue& value);
std::string_view shownRiskReason(const ItemValue& value);

// Nobody can show an uncertain phase.
constexpr std::optional<TurnPhase> shownPhase(std::optional<TurnPhase> phase)
{
    return phase == TurnPhase::Uncertain ? std::nullopt : phase;
}

} // namespace korvo::core
