#pragma once

#include "host/store/StateFolder.h"
#include "host/store/StoreHeader.h"

#include <functional>

// Where store keys lie, and getting them there and back. Nothing is changed when a key can't be had: it is
// `StoreKeyMissing` (there is none), `StoreLocked` (its keeper can't be asked) or `StoreKeyMismatch` (it isn't one).
namespace korvo::host {

// The keyring is asked by a process of its own, the host's program as "store-key-helper" (StoreKeyHelper.h). Here is
// what one run of it gave. Whoever starts programs hands the function in.
struct StoreKeyHelperRun {
    std::optional<int> exitStatus; // none when it didn't end by itself in time
    SecretBytes output;
};
using RunStoreKeyHelper =
    std::function<StoreKeyHelperRun(const std::string& action, const std::string& account, int folder)>;

struct StoreKeyContext {
    const StateFolder& state;
    RunStoreKeyHelper runHelper;
    RandomSource& random = systemRandom();
};

Result<StoreKey> fetchStoreKey(const StoreKeyContext& context, StoreKeyProvider provider, const KeyId& id);

// A new key in the keyring or in a key file, and on the disk.
Result<StoreKey> createStoreKey(const StoreKeyContext& context, StoreKeyProvider provider, const KeyId& id);

// Saves a key that came from elsewhere. Another one under the same id is `StoreKeyFileExists` and stays.
Outcome installStoreKey(const StoreKeyContext& context, StoreKeyProvider provider, const KeyId& id,
                        const StoreKey& key);

// A key that is gone already is fine.
Outcome removeStoreKey(const StoreKeyContext& context, StoreKeyProvider provider, const KeyId& id);

// `StoreKeyProviderUnavailable` when this computer has no keyring to ask.
Outcome probeKeyring(const StoreKeyContext& context);

// For people: where this key lies.
std::string describeStoreKeyLocation(const StateFolder& state, StoreKeyProvider provider, const KeyId& id);

std::string storeKeyFileName(const KeyId& id);

} // namespace korvo::host
