#pragma once

#include "host/store/StoreKeys.h"

// A store key outside the host's care, for its owner to keep: a private file with nothing but the key's 32 bytes.
namespace korvo::host {

// `StoreKeyFileMissing`, `UnsafeStateFile`, or `StoreKeyMismatch` when it isn't one.
Result<StoreKey> readExportedStoreKey(const std::string& path);

// On the disk once this returns. `StoreKeyFileExists` when anything is there already; after other failures nothing is.
Outcome writeExportedStoreKey(const std::string& path, const StoreKey& key);

} // namespace korvo::host
