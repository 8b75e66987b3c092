#pragma once

#include "database/Store.h"

namespace korvo {

// Opens the app's database with today's tables, making the file or bringing it up to date as needed, also while other
// processes do the same. `IncompatibleStorage` for a file that isn't the app's or comes from a newer version,
// `UnsafeStateFile` for one that others could have put there; both stay as they are.
Result<std::unique_ptr<Store>> openAppStore(Database& database);

} // namespace korvo
