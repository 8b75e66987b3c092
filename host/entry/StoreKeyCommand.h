#pragma once

#include "host/store/StoreKeyProviders.h"

namespace korvo::host {

struct StartupFailure;

// "korvo-host store-key export|import --state-dir DIR --file FILE" and "… move-to-keyring --state-dir DIR", for a
// host that doesn't run. Returns the line that tells a program what was done. Whatever fails changes nothing.
//
//     export           copies the key that opens the store into a new file
//     import           puts such a key back where the store expects it
//     move-to-keyring  keeps the key in the desktop's keyring from now on; the old key file stays
Result<std::string> runStoreKeyCommand(std::span<const std::string_view> arguments, const RunStoreKeyHelper& runHelper,
                                       StartupFailure& failure);

} // namespace korvo::host
