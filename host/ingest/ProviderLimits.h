#pragma once

#include "base/Record.h"
#include "core/SessionTarget.h"
#include "core/records/provider/ProviderRecord.h"

// Why an agent waits for its provider, and why its last turn failed, as people are told with the session's status. Both
// are records in `meta`, one for each session. Times are in seconds since 1970.
namespace korvo::host {

class Store;

// What came of something that was done with an account at its provider. The numbers are stored too.
enum class AccountFailureCode : std::uint8_t {
    None,
    ProviderMissing,
    VersionUnsupported,
    VersionUnavailable,
    CredentialBusy,
    SecureStorageRequired,
    StorageUnavailable,
    Timeout,
    ProviderUnavailable,
    ProtocolChanged,
    IdentityChanged,
    ReconnectRequired,
    LoginFailed,
    LogoutFailed,
    Cancelled,
    VerificationPending,
    PermissionDenied,
    RateLimited,
    ProviderCapacity,
    CredentialUncertain
};

constexpr auto names(Enumeration<AccountFailureCode>)
{
    using enum AccountFailureCode;
    return enumeration<AccountFailureCode>({{"none", None},
                                            {"provider_missing", ProviderMissing},
                                            {"version_unsupported", VersionUnsupported},
                                            {"version_unavailable", VersionUnavailable},
                                            {"credential_busy", CredentialBusy},
                                            {"secure_storage_required", SecureStorageRequired},
                                            {"storage_unavailable", StorageUnavailable},
                                            {"timeout", Timeout},
                                            {"provider_unavailable", ProviderUnavailable},
                                            {"protocol_changed", ProtocolChanged},
                                            {"identity_changed", IdentityChanged},
                                            {"reconnect_required", ReconnectRequired},
                                            {"login_failed", LoginFailed},
                                            {"logout_failed", LogoutFailed},
                                            {"cancelled", Cancelled},
                                            {"verification_pending", VerificationPending},
                                            {"permission_denied", PermissionDenied},
                                            {"rate_limited", RateLimited},
                                            {"provider_capacity", ProviderCapacity},
                                            {"credential_uncertain", CredentialUncertain}});
}

// Why the latest turn failed.
struct TurnFailure {
    ProviderLimitReason reason{};
    std::optional<AccountFailureCode> accountCode;
    std::optional<std::int64_t> resetsAt;
    std::optional<std::int64_t> retryAt;
};

constexpr auto members(Record<TurnFailure>)
{
    return record(required("reason", &TurnFailure::reason), optional("account_code", &TurnFailure::accountCode),
                  optional("resets_at", &TurnFailure::resetsAt), optional("retry_at", &TurnFailure::retryAt));
}

// What the agent waits for at its provider.
struct ProviderWait {
    ProviderLimitReason reason{};
    std::optional<std::int64_t> resetsAt;
    std::int64_t since = 0;
};

constexpr auto members(Record<ProviderWait>)
{
    return record(required("reason", &ProviderWait::reason), optional("resets_at", &ProviderWait::resetsAt),
                  required("since", &ProviderWait::since));
}

// None when there is none of this very run.
Result<std::optional<TurnFailure>> readTurnFailure(Store& store, const core::SessionTarget& run);
Result<std::optional<ProviderWait>> readProviderWait(Store& store, const core::SessionTarget& run);

// From what the agent said. A wait that nobody can tell the end of is taken for five minutes, one that is over already
// isn't noted.
Outcome writeProviderWait(Store& store, const core::SessionTarget& run, const ProviderNotice& notice,
                          std::int64_t milliseconds);
Outcome writeTurnFailure(Store& store, const core::SessionTarget& run, const ProviderNotice& notice);
Outcome forgetTurnFailure(Store& store, const core::SessionTarget& run);

} // namespace korvo::host
