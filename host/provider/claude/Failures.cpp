/*
 * Turns what Claude Code reports of trouble into notices with a reason, a way of recovery and a
 * text to show. Error words and status numbers are looked up first and give a general reason,
 * which the wording of a message may then make more exact. The readers for retries, limits and
 * failed turns write into a record that the caller has begun and adds itself.
 */
#include "host/provider/claude/Failures.h"

#include "host/provider/LineHead.h"
#include "host/provider/Members.h"
#include "host/provider/Notices.h"
#include "host/provider/claude/Words.h"

namespace korvo::host::claude {
namespace {

using enum ProviderLimitReason;

struct ErrorName {
    std::string_view name;
    ProviderLimitReason reason;
};

constexpr ErrorName errorNames[]{
    {"authentication_failed", Authentication},
    {"oauth_org_not_allowed", Authentication},
    {"account_on_hold", Authentication},
    {"verification_required", Authentication},
    {"cloud_credential_error", Authentication},
    {"billing_error", Billing},
    {"rate_limit", RateLimit},
    {"overloaded", ModelCapacity},
    {"max_output_tokens", OutputLimit},
};

// Names must match in full. One that isn't in the table isn't an error but the general
// ProviderError, which readAnswerError may still refine.
ProviderLimitReason reasonNamed(std::string_view error)
{
    for (const ErrorName& known : errorNames)
        if (error == known.name)
            return known.reason;
    return ProviderError;
}

// These are HTTP status codes. One that isn't listed, such as 500, says only that the provider
// failed.
ProviderLimitReason reasonOfStatus(std::uint32_t status)
{
    switch (status) {
    case 401:
    case 403: return Authentication;
    case 402: return Billing;
    case 429: return RateLimit;
    case 503:
    case 529: return ModelCapacity;
    default: return ProviderError;
    }
}

// Numbers here also come as decimal text.
template <std::integral Number>
Result<Number> readNumber(const json::Value& value)
{
    // A value that is neither text nor a number becomes empty text, which from_chars refuses.
    const std::string_view text = value.string().value_or(value.isNumber() ? value.raw() : std::string_view());
    Number number = 0;
    const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), number);
    // The whole text must be used up: 12 and "12" are both read as 12, but "12s" and 1.5 are
    // refused, as is a number too large for the type.
    if (error != std::errc() || end != text.data() + text.size())
        return Error::InvalidProviderField;
    return number;
}

// Seconds since 1970. Clients read no time before that, nor one whose milliseconds don't fit.
Result<std::optional<std::int64_t>> readResetTime(const json::Value& info)
{
    // The largest 64-bit number divided by 1000 and rounded down; one second more would overflow
    // as milliseconds.
    constexpr std::int64_t last = 9'223'372'036'854'775;
    const json::Value* const value = optionalMember(info, "resetsAt");
    if (!value)
        return std::nullopt;
    const std::int64_t seconds = TRY(readNumber<std::int64_t>(*value));
    if (seconds > last)
        return Error::InvalidProviderField;
    // A time before 1970 counts as no time given, while one too far ahead is an error.
    return seconds < 0 ? std::nullopt : std::optional(seconds);
}

} // namespace

ProviderNotice readAnswerError(std::string_view error, const json::Value* message)
{
    ProviderNotice notice{.reason = reasonNamed(error)};
    // Only these broad reasons are looked at again. One such as Authentication is already exact,
    // so the message's text can't change it.
    const bool mayBeRefined = notice.reason == RateLimit || notice.reason == Billing || notice.reason == ProviderError;
    const json::Value* const content = message && mayBeRefined ? message->find("content") : nullptr;
    if (!content)
        return notice;
    for (const json::Value& block : content->elements()) {
        const json::Value* const text = block.find("text");
        // Blocks without text are passed over, and the first text that is recognised ends the
        // search.
        if (text && text->string() && classifyProviderLimitText(notice, *text->string()))
            break;
    }
    return notice;
}

Outcome readRetry(ProviderRecord& status, const json::Value& line, Arena& arena)
{
    const auto attempt = TRY(readNumber<std::uint32_t>(TRY(requiredMember(line, "attempt"))));
    const auto most = TRY(readNumber<std::uint32_t>(TRY(requiredMember(line, "max_retries"))));
    const auto delay = TRY(readNumber<std::uint32_t>(TRY(requiredMember(line, "retry_delay_ms"))));
    const ProviderLimitReason reason = reasonNamed(TRY(requiredStringMember(line, "error")));
    status.notice = {reason, NoticeRecovery::Automatic, std::nullopt, delay};
    status.phase = TurnPhase::Waiting;
    // Attempt 2 of 10 ends in "provider retry 2 of 10". The text is made in a temporary string, so
    // the record needs a copy in the arena.
    status.text =
        TRY(arena.copy(fmt::format("{} · provider retry {} of {}", providerNoticeText(reason), attempt, most)));
    return {};
}

Outcome readRateLimit(ProviderRecord& status, const json::Value& line)
{
    const json::Value info = TRY(requiredObject(line, "rate_limit_info"));
    const std::string_view word = TRY(requiredStringMember(info, "status"));
    // Nothing is wrong, so the record stays without a notice or a text.
    if (word == "allowed")
        return {};
    if (word != "allowed_warning" && word != "rejected") {
        // An unknown word doesn't fail the line. It is shown if it is fit for that, but makes no
        // notice.
        if (isShownWord(word))
            status.text = word;
        return {};
    }
    const bool needsCredits = TRY(optionalString(info, "errorCode")) == "credits_required";
    status.notice = ProviderNotice{.reason = needsCredits ? Billing : UsageLimit, .resetsAt = TRY(readResetTime(info))};
    // Only a rejection makes the turn wait. A warning leaves the phase alone, as work goes on.
    if (word == "rejected") {
        status.text = providerNoticeText(status.notice->reason);
        status.phase = TurnPhase::Waiting;
    } else {
        status.text = "Approaching the provider usage limit";
        status.notice->recovery = NoticeRecovery::Warning;
    }
    return {};
}

Outcome readTurnFailure(ProviderRecord& turn, const json::Value& line)
{
    ProviderNotice notice{.reason = ProviderError, .recovery = NoticeRecovery::Stopped};
    const auto subtype = valueNamed<ResultSubtype>(TRY(requiredStringMember(line, "subtype")));
    // The subtype is more exact than a status number, so the number counts only if neither limit
    // was hit.
    if (subtype == ResultSubtype::MaxTurns)
        notice.reason = TurnLimit;
    else if (subtype == ResultSubtype::MaxBudget)
        notice.reason = BudgetLimit;
    else if (const json::Value* const status = optionalMember(line, "api_error_status"))
        notice.reason = reasonOfStatus(TRY(readNumber<std::uint32_t>(*status)));

    constexpr std::size_t errorsLookedAt = 16;
    const json::Value* const errors = line.find("errors");
    // The turn's own text is tried first, and the list of errors only if that tells nothing. The
    // caller must therefore have set turn.text already.
    if (!classifyProviderLimitText(notice, turn.text.value_or("")) && errors) {
        const auto all = errors->elements();
        // first() must not be asked for more than there is, hence the smaller of the two numbers.
        for (const json::Value& error : all.first(std::min(all.size(), errorsLookedAt)))
            if (error.string() && classifyProviderLimitText(notice, *error.string()))
                break;
    }
    turn.notice = notice;
    // Filled in only after the text was searched above, so that a sentence of the host's own is
    // never taken for the provider's.
    if (turn.text.value_or("").empty())
        turn.text = providerNoticeText(notice.reason);
    return {};
}

} // namespace korvo::host::claude
