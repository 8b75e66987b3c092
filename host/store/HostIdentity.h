#pragma once

#include "base/Curve25519.h"
#include "base/Identifier.h"
#include "base/Random.h"
#include "database/Store.h"
#include "host/store/StoreKeys.h"

namespace korvo::host {

// Who this host is: an identifier and a secret key, drawn when its store is new and kept in `meta`. The public key is
// the anchor of every trust record.
struct HostIdentity {
    HostId identifier;
    Secret<32> remoteSecret;
    PublicKey publicKey;
};

// `CorruptStorage` when what is stored can't be an identifier, `StoreSealInvalid` or `StoreKeyMismatch` when the secret
// doesn't open. Nothing is ever replaced.
Result<HostIdentity> ensureHostIdentity(Store& store, const StoreKeyMaterial& keys, RandomSource& random);

} // namespace korvo::host
