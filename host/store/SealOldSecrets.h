#pragma once

#include "database/Store.h"
#include "host/store/SealedValue.h"

namespace korvo::host {

// Older hosts kept some secrets readable in the database: the host's remote secret, the keys of invitations and the
// answers that named such a key. Each start seals those that are left, and then empties the log, where their old pages
// still are. A secret that isn't one is `CorruptStorage`.
Outcome sealOldSecrets(Store& store, const StoreKeyMaterial& keys, RandomSource& random);

} // namespace korvo::host
