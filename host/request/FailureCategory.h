/*
 * Lists the kinds of failure and the text that stands for each, and declares the step from an
 * error to its kind. An event that has no error behind it can carry a kind directly, which is how
 * `none` and the relay's kinds come to be used.
 */
#pragma once

#include "base/Error.h"
#include "base/RecordNames.h"

namespace korvo::host {

// What kind of failure an error is. Logs are read by this rather than by the hundreds of errors.
enum class FailureCategory : std::uint8_t {
    // For events that report no failure, such as a client that connects as usual.
    none,
    storageBusy,
    storageFull,
    // Covers corrupt storage and failed flushes too, but not a busy or full store.
    storageFailed,
    memoryLimit,
    invalidRequest,
    terminal,
    accountCredentials,
    accountStorage,
    accountIdentity,
    providerMissing,
    providerVersion,
    providerContract,
    providerTimeout,
    agentCredential,
    // Holds refused permissions as well as what goes wrong with an owner's confirmation.
    agentScope,
    agentLimit,
    // The relay's are given by who saw them; no error is one.
    relayExpired,
    relayAuthentication,
    relayProtocol,
    relayBackpressure,
    relayCarrier,
    relaySuspended,
    relayFragmentTimeout,
    // What an error gets when the table of errors has no row for it.
    other,
};

// The list is kept by hand beside the enumeration, so a new kind needs its line here too.
constexpr auto names(Enumeration<FailureCategory>)
{
    using enum FailureCategory;
    return enumeration<FailureCategory>({
        {"none", none},
        {"storage_busy", storageBusy},
        {"storage_full", storageFull},
        {"storage_failed", storageFailed},
        {"memory_limit", memoryLimit},
        {"invalid_request", invalidRequest},
        {"terminal", terminal},
        {"account_credentials", accountCredentials},
        {"account_storage", accountStorage},
        {"account_identity", accountIdentity},
        {"provider_missing", providerMissing},
        {"provider_version", providerVersion},
        {"provider_contract", providerContract},
        {"provider_timeout", providerTimeout},
        {"agent_credential", agentCredential},
        {"agent_scope", agentScope},
        {"agent_limit", agentLimit},
        {"relay_expired", relayExpired},
        {"relay_authentication", relayAuthentication},
        {"relay_protocol", relayProtocol},
        {"relay_backpressure", relayBackpressure},
        {"relay_carrier", relayCarrier},
        {"relay_suspended", relaySuspended},
        {"relay_fragment_timeout", relayFragmentTimeout},
        {"other", other},
    });
}

FailureCategory errorCategory(Error error); // never `none`

} // namespace korvo::host
