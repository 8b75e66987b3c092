#pragma once

#include "base/Record.h"

// What replies and stored values tell about the accounts that agents run under.
namespace korvo::host {

enum class TokenSourceStatus : std::uint8_t { Available, Unavailable, Unsupported, ContractChanged };

constexpr auto names(Enumeration<TokenSourceStatus>)
{
    return enumeration<TokenSourceStatus>({{"available", TokenSourceStatus::Available},
                                           {"unavailable", TokenSourceStatus::Unavailable},
                                           {"unsupported", TokenSourceStatus::Unsupported},
                                           {"contract_changed", TokenSourceStatus::ContractChanged}});
}

struct DailyTokens {
    std::string_view date;
    std::uint64_t tokens = 0;
};

constexpr auto members(Record<DailyTokens>)
{
    return record(required("date", &DailyTokens::date), required("tokens", &DailyTokens::tokens));
}

// The tokens that a provider itself says an account has used.
struct TokenHistory {
    TokenSourceStatus status = TokenSourceStatus::Available;
    std::optional<std::uint64_t> lifetimeTokens;
    std::span<const DailyTokens> daily;
    std::int64_t observedAt = 0;
    bool dailyAvailable = false;
};

constexpr auto members(Record<TokenHistory>)
{
    return record(required("status", &TokenHistory::status), optional("lifetime_tokens", &TokenHistory::lifetimeTokens),
                  required("daily", &TokenHistory::daily), required("observed_at", &TokenHistory::observedAt),
                  required("daily_available", &TokenHistory::dailyAvailable));
}

// The last known history, and how the newest attempt to read it went.
struct TokenHistoryReply {
    std::optional<TokenHistory> history;
    TokenSourceStatus refreshStatus = TokenSourceStatus::Available;
    std::int64_t checkedAt = 0;
};

constexpr auto members(Record<TokenHistoryReply>)
{
    return record(optional("history", &TokenHistoryReply::history),
                  required("refresh_status", &TokenHistoryReply::refreshStatus),
                  required("checked_at", &TokenHistoryReply::checkedAt));
}

// The account that a session was bound to, and the revision of the rules that chose it.
struct ProviderBinding {
    std::string_view account;
    std::string_view adapter;
    std::string_view identity;
    std::optional<std::string_view> pool;
    std::uint64_t policyRevision = 0;
};

constexpr auto members(Record<ProviderBinding>)
{
    return record(required("account", &ProviderBinding::account), required("adapter", &ProviderBinding::adapter),
                  required("identity", &ProviderBinding::identity), optional("pool", &ProviderBinding::pool),
                  required("policy_revision", &ProviderBinding::policyRevision));
}

// Why something ended badly, and what the provider said about it.
struct ExitFailure {
    std::string_view reason;
    std::optional<std::string_view> providerMessage;
};

constexpr auto members(Record<ExitFailure>)
{
    return record(required("reason", &ExitFailure::reason),
                  optional("provider_message", &ExitFailure::providerMessage));
}

} // namespace korvo::host
