#pragma once

#include "base/Record.h"
#include "host/store/StateFolder.h"
#include "host/store/StoreKeyCreation.h"

#include <optional>

namespace korvo::host {

enum class StoreKeyProtection : std::uint8_t {
    LoginPassword,     // whoever can log in as the user
    MachineCredential, // whoever has this computer
    StateCopyOnly,     // only against a copy of the state directory alone
};

constexpr auto names(Enumeration<StoreKeyProtection>)
{
    return enumeration<StoreKeyProtection>({{"login_password", StoreKeyProtection::LoginPassword},
                                            {"machine_credential", StoreKeyProtection::MachineCredential},
                                            {"state_copy_only", StoreKeyProtection::StateCopyOnly}});
}

enum class StorePagesPending : std::uint8_t { DiskFull };

constexpr auto names(Enumeration<StorePagesPending>)
{
    return enumeration<StorePagesPending>({{"disk_full", StorePagesPending::DiskFull}});
}

// What clients are shown of the key that protects the store, as "store_key" of the host's status.
struct StoreKeyStatus {
    StoreKeyProvider provider;
    StoreKeyProtection protection;
    StoreKeyRequest requested;
    bool fallback; // a keyring was asked for, but the key lies in a file
    StorePageCipher pages;
    std::optional<StorePagesPending> pagesPending; // why the pages aren't encrypted yet
    std::optional<std::string> keyId;
    std::optional<std::string> location;
};

constexpr auto members(Record<StoreKeyStatus>)
{
    return record(required("provider", &StoreKeyStatus::provider), required("protection", &StoreKeyStatus::protection),
                  required("requested", &StoreKeyStatus::requested), required("fallback", &StoreKeyStatus::fallback),
                  required("pages", &StoreKeyStatus::pages),
                  optional("pages_pending", &StoreKeyStatus::pagesPending, omittedWhenAbsent),
                  optional("key_id", &StoreKeyStatus::keyId, omittedWhenAbsent),
                  optional("location", &StoreKeyStatus::location, omittedWhenAbsent));
}

StoreKeyStatus storeKeyStatus(const StateFolder& state, const StoreHeader& header, StoreKeyRequest requested);

} // namespace korvo::host
