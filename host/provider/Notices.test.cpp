/*
 * Runs classifyProviderLimitText over a table of failure texts, each starting from a notice that
 * already has a reason and a reset time. A row passes when the return value, the reason and the
 * time all come out as listed. Rows with none as their result also pin that a refused text leaves
 * both untouched.
 */
#include "host/provider/Notices.h"

#include <gtest/gtest.h>

namespace korvo::host {
namespace {

using enum ProviderLimitReason;

TEST(Notices, AreRecognisedByTheirWording)
{
    struct Case {
        ProviderLimitReason before;
        std::string_view text;
        std::optional<ProviderLimitReason> after; // none: not taken
        std::optional<std::int64_t> resetsAt;
    };
    // No row's text names this time, so finding it afterwards shows that the notice kept its own:
    // for a bare time of day (3pm), for a moment before 1970 and for a day that doesn't exist (30
    // February).
    constexpr std::int64_t earlier = 5;
    constexpr Case cases[]{
        {ProviderError, "  API Error: rate limited. Resets at 2025-06-01T10:00:00Z.", RateLimit, 1'748'772'000},
        {ProviderError, "rate limits", std::nullopt, earlier},
        {ProviderError, "You've hit your limit, resets 3pm", UsageLimit, earlier},
        {RateLimit, "You've hit your session limit · resets 9:41pm (UTC)", UsageLimit, earlier},
        {RateLimit, "You've hit your 5-hour limit · resets 9:41pm (UTC)", UsageLimit, earlier},
        {ProviderError, "You've hit your head", std::nullopt, earlier},
        {ProviderError, "You've hit your limit, resets 1969-12-31T23:59:59Z", UsageLimit, earlier},
        {ProviderError, "You've hit your limit, resets 2025-02-30T00:00:00Z", UsageLimit, earlier},
        {ProviderError, "Credit balance is too low", Billing, earlier},
        {Authentication, "You've hit your usage limit", std::nullopt, earlier},
        {RateLimit, "You've hit your monthly spend limit", Billing, earlier},
        {Billing, "rate limit", std::nullopt, earlier},
        {ProviderError, "Failed to authenticate. Resets 2025-06-01T10:00:00Z", Authentication, earlier},
        {ProviderError, "Failed to authenticated", std::nullopt, earlier},
        {ProviderError, "429", RateLimit, earlier},
        {ProviderError, "4290", std::nullopt, earlier},
    };
    for (const Case& each : cases) {
        ProviderNotice notice{.reason = each.before, .resetsAt = earlier};
        EXPECT_EQ(classifyProviderLimitText(notice, each.text), each.after.has_value()) << each.text;
        // Where nothing was taken the reason must be the one from before, as with Billing, which
        // "rate limit" doesn't replace.
        EXPECT_EQ(notice.reason, each.after.value_or(each.before)) << each.text;
        EXPECT_EQ(notice.resetsAt, each.resetsAt) << each.text;
    }
}

} // namespace
} // namespace korvo::host
