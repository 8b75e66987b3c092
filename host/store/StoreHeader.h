#pragma once

#include "base/PrivateFile.h"
#include "base/RecordNames.h"
#include "host/store/StoreKeys.h"

#include <string>
#include <vector>

// The file "host.store" beside the database: which store key opens it, who keeps that key, and the master key wrapped
// under it. One JSON object, written without blanks.
namespace korvo::host {

enum class StoreKeyProvider : std::uint8_t {
    Keychain,      // the login Keychain of other systems
    SecretService, // an item of a Secret Service keyring
    SystemdCreds,  // a credential that systemd hands to the host's service
    KeyFile,       // a private file beside the state directory
};

constexpr auto names(Enumeration<StoreKeyProvider>)
{
    return enumeration<StoreKeyProvider>({{"keychain", StoreKeyProvider::Keychain},
                                          {"secret-service", StoreKeyProvider::SecretService},
                                          {"systemd-creds", StoreKeyProvider::SystemdCreds},
                                          {"key-file", StoreKeyProvider::KeyFile}});
}

enum class StorePageCipher : std::uint8_t { None, ChaCha20 };

constexpr auto names(Enumeration<StorePageCipher>)
{
    return enumeration<StorePageCipher>({{"none", StorePageCipher::None}, {"chacha20-v1", StorePageCipher::ChaCha20}});
}

// The master key under one of the keys that open it.
struct StoreKeySlot {
    enum class Kind : std::uint8_t { StoreKey = 1, Recovery = 2 };

    Kind kind = Kind::StoreKey;
    KeyId keyId{};
    std::array<Byte, 24> nonce{};
    std::array<Byte, 48> wrapped{};

    friend bool operator==(const StoreKeySlot&, const StoreKeySlot&) = default;
};

constexpr auto names(Enumeration<StoreKeySlot::Kind>)
{
    return enumeration<StoreKeySlot::Kind>(
        {{"store-key", StoreKeySlot::Kind::StoreKey}, {"recovery", StoreKeySlot::Kind::Recovery}});
}

struct StoreHeader {
    std::uint64_t version = 2; // 2 when the pages are encrypted, else 1
    KeyId keyId{};             // of the store key
    StoreKeyProvider provider = StoreKeyProvider::KeyFile;
    std::vector<StoreKeySlot> slots; // 1 to 4, each of another kind, the store key's among them
    std::array<Byte, 16> check{};
    StorePageCipher pages = StorePageCipher::ChaCha20;

    friend bool operator==(const StoreHeader&, const StoreHeader&) = default;
};

inline constexpr const char* storeHeaderFile = "host.store";

// `StoreHeaderInvalid`, or `StoreHeaderUnsupported` when its version is a later one.
Result<StoreHeader> parseStoreHeader(std::string_view text);
Result<std::string> encodeStoreHeader(const StoreHeader& header);

// Nothing when the state directory has no header; `UnsafeStateFile` when others could have written it.
Result<std::optional<StoreHeader>> loadStoreHeader(int stateFolder);

// A header for a database with encrypted pages, whose master key only this store key opens.
Result<StoreHeader> buildStoreHeader(StoreKeyProvider provider, const KeyId& keyId, const StoreKey& storeKey,
                                     const MasterKey& master, std::span<const Byte, 24> nonce);

// `StoreKeyMismatch` when this isn't the key, or when the header's page cipher was changed.
Result<StoreKeyMaterial> openStoreKeySlot(const StoreHeader& header, const StoreKey& storeKey);

} // namespace korvo::host
