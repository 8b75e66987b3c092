#pragma once

#include "base/Secret.h"

// The keys of the host's store. A random store key lies outside the state directory, with a key provider; it only wraps
// the random master key in the header "host.store" (StoreHeader.h). Every other key is derived from the master key.
namespace korvo::host {

using StoreKey = Secret<32>;
using MasterKey = Secret<32>;
using KeyId = std::array<Byte, 16>;

struct StoreKeyMaterial {
    KeyId valueKeyId;                // names the sealing key in every sealed value
    Secret<32> sealingKey;           // seals single values (SealedValue.h)
    std::array<Byte, 16> check;      // proves in the header that the master key is the right one,
    std::array<Byte, 16> pagesCheck; // or this one, where the database's pages are encrypted
    Secret<32> pageKey;              // encrypts the database
};

StoreKeyMaterial deriveStoreKeyMaterial(const MasterKey& master);

// A key as text: exactly 64 lower-case hexadecimal digits, not all zero. `InvalidDevice`.
Result<Secret<32>> decodeHex32Alt(std::string_view text);

} // namespace korvo::host
