#pragma once

#include "core/protocol/SessionMembers.h"
#include "host/process/AgentEnvironment.h"

// Accounts that the host manages for its agents: each has a private folder of its own, and the agent program is told to
// keep its sign-in there.
namespace korvo::host {

using namespace protocol;

enum class AccountKind : std::uint8_t {
    CodexNative, // signed in with the program's own login, as is the next
    ClaudeNative,
    GroqApiKey, // works with a key
};

constexpr auto names(Enumeration<AccountKind>)
{
    return enumeration<AccountKind>({{"codex-native", AccountKind::CodexNative},
                                     {"claude-native", AccountKind::ClaudeNative},
                                     {"groq-api-key", AccountKind::GroqApiKey}});
}

Result<AccountKind> accountKindNamed(std::string_view name); // `UnsupportedAccountAdapter`
ProviderKind providerOf(AccountKind kind);                   // whose sessions it is for

// The account's folder below `stateFolder`, made where it's missing, as an agent program's environment needs it.
// `InvalidAccount` for an id that isn't 1 to 64 letters, digits, "_" and "-"; `UnsafeAccountProfile` when others can
// reach the folder; `AccountStorage`, `StorageFull`, `AssetFlushFailed`.
Result<HomeScope> openAccountHome(const std::string& stateFolder, AccountKind kind, std::string_view account);

// A login that was made by a walled-in program can't be used by one that isn't: `AccountReconnectRequired`.
Outcome checkAccountReconnect(const HomeScope& home);

// Codex must not keep its login in a plain file: `AccountSecureStorageRequired`.
Outcome checkSecureStorage(AccountKind kind, const HomeScope& home);

} // namespace korvo::host
