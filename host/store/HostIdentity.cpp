/*
 * Reads the host's identifier and its remote secret from `meta`, or draws and inserts whichever
 * isn't there yet. The two are looked up one after the other, so a store that has just the
 * identifier keeps it and gets a secret. A new secret is stored sealed; the public key isn't
 * stored but computed from the secret at each call.
 */
#include "host/store/HostIdentity.h"

#include "host/store/Meta.h"
#include "host/store/SealedPlaces.h"
#include "host/store/SealedValue.h"

namespace korvo::host {
namespace {

// No `ON CONFLICT` here, unlike in `writeMetaText`: a key that is there already makes the insert
// fail instead of replacing an identity.
constexpr Sql insertMeta = "INSERT INTO meta(key,value) VALUES(?,?)";

Result<HostId> ensureHostIdentifier(Store& store, RandomSource& random)
{
    if (const auto stored = TRY(readMetaText(store, "host"))) {
        const auto identifier = HostId::fromHex(*stored);
        return identifier ? identifier : Error::CorruptStorage;
    }
    HostId identifier;
    TRY(random.fill(identifier.value));
    TRY(store.execute(insertMeta, "host", identifier.text()));
    return identifier;
}

Result<Secret<32>> ensureRemoteSecret(Store& store, const StoreKeyMaterial& keys, RandomSource& random)
{
    if (const auto stored = TRY(readMetaText(store, "remote_secret"))) {
        // A value without the prefix is hex in clear, and is still read.
        if (!stored->starts_with(sealedTextPrefix))
            return decodeHex32Alt(*stored);
        const SecretBytes secret = TRY(openSealedText(keys, remoteSecretContext, *stored));
        return secret.size() == 32 ? Secret<32>::from(secret) : Error::StoreSealInvalid;
    }
    Secret<32> secret;
    TRY(random.fill(secret.mutableBytes()));
    TRY(store.execute(insertMeta, "remote_secret", TRY(sealText(keys, remoteSecretContext, random, secret))));
    return secret;
}

} // namespace

Result<HostIdentity> ensureHostIdentity(Store& store, const StoreKeyMaterial& keys, RandomSource& random)
{
    const HostId identifier = TRY(ensureHostIdentifier(store, random));
    Secret<32> secret = TRY(ensureRemoteSecret(store, keys, random));
    const PublicKey publicKey = x25519PublicKey(secret);
    return HostIdentity{identifier, std::move(secret), publicKey};
}

} // namespace korvo::host
