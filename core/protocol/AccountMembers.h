#pragma once

#include "base/Record.h"

// What requests say about the accounts that agents run under, and about the tokens that they used.
namespace korvo::protocol {

struct AccountEntry {
    std::string_view id;
    std::string_view adapter; // which sign-in the account uses, such as "codex-native"
    std::string_view label;
    bool enabled = true;
    bool exclusiveCredentials = true;
};

constexpr auto members(Record<AccountEntry>)
{
    return record(required("id", &AccountEntry::id), required("adapter", &AccountEntry::adapter),
                  required("label", &AccountEntry::label), optional("enabled", &AccountEntry::enabled),
                  optional("exclusive_credentials", &AccountEntry::exclusiveCredentials));
}

struct AccountPool {
    std::string_view id;
    std::string_view label;
    std::span<const std::string_view> members;
    bool allowUnknownCapacity = false;
    bool defaultForHost = false;
    std::span<const std::string_view> projects;
};

constexpr auto members(Record<AccountPool>)
{
    return record(required("id", &AccountPool::id), required("label", &AccountPool::label),
                  required("members", &AccountPool::members, refusing(Accept::BytesAsText)),
                  optional("allow_unknown_capacity", &AccountPool::allowUnknownCapacity),
                  optional("default_for_host", &AccountPool::defaultForHost),
                  optional("projects", &AccountPool::projects, refusing(Accept::BytesAsText)));
}

// All accounts and pools as they are to be, and the revision that the client saw before.
struct AccountConfigurationUpdate {
    std::uint64_t expectedRevision = 0;
    std::span<const AccountEntry> accounts;
    std::span<const AccountPool> pools;
};

constexpr auto members(Record<AccountConfigurationUpdate>)
{
    return record(required("expected_revision", &AccountConfigurationUpdate::expectedRevision),
                  required("accounts", &AccountConfigurationUpdate::accounts),
                  required("pools", &AccountConfigurationUpdate::pools));
}

enum class TokenView : std::uint8_t { Summary, Daily, Sessions };

constexpr auto names(Enumeration<TokenView>)
{
    return enumeration<TokenView>(
        {{"summary", TokenView::Summary}, {"daily", TokenView::Daily}, {"sessions", TokenView::Sessions}});
}

enum class TokenBasis : std::uint8_t { ProviderDefault, Message, SessionSnapshot };

constexpr auto names(Enumeration<TokenBasis>)
{
    return enumeration<TokenBasis>({{"provider_default", TokenBasis::ProviderDefault},
                                    {"message", TokenBasis::Message},
                                    {"session_snapshot", TokenBasis::SessionSnapshot}});
}

// Used tokens, from one day to another. Without days: all that were ever counted.
struct TokenQuery {
    TokenView view = TokenView::Summary;
    TokenBasis basis = TokenBasis::ProviderDefault;
    std::string_view from = "0000-01-01";
    std::string_view until = "9999-12-31";
    std::string_view model;
};

constexpr auto members(Record<TokenQuery>)
{
    return record(optional("view", &TokenQuery::view), optional("basis", &TokenQuery::basis),
                  optional("from", &TokenQuery::from), optional("until", &TokenQuery::until),
                  optional("model", &TokenQuery::model));
}

} // namespace korvo::protocol
