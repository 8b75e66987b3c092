#pragma once

#include "host/store/StoreKeyProviders.h"

namespace korvo::host {

// Runs the host's own program as "store-key-helper", for `HostStoreSettings::runHelper`. Without an exit status it took
// too long, said too much or couldn't be started.
StoreKeyHelperRun runStoreKeyProgram(const std::string& action, const std::string& account, int folder);

} // namespace korvo::host
