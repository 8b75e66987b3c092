/*
 * Turns a store header and the requested provider into the status record that clients see. It
 * reads only its arguments and asks no provider, so it doesn't tell whether the key can be had
 * right now.
 */
#include "host/store/StoreKeyStatus.h"

#include "base/Text.h"

namespace korvo::host {
namespace {

StoreKeyProtection protectionBy(StoreKeyProvider provider)
{
    switch (provider) {
    case StoreKeyProvider::Keychain:
    case StoreKeyProvider::SecretService: return StoreKeyProtection::LoginPassword;
    case StoreKeyProvider::SystemdCreds: return StoreKeyProtection::MachineCredential;
    case StoreKeyProvider::KeyFile: break;
    }
    return StoreKeyProtection::StateCopyOnly;
}

} // namespace

StoreKeyStatus storeKeyStatus(const StateFolder& state, const StoreHeader& header, StoreKeyRequest requested)
{
    // pagesPending is left empty here. `fallback` needs both halves: a key file after "os" sets
    // it, a key file after "file" doesn't.
    return {
        .provider = header.provider,
        .protection = protectionBy(header.provider),
        .requested = requested,
        .fallback = requested == StoreKeyRequest::Os && header.provider == StoreKeyProvider::KeyFile,
        .pages = header.pages,
        .keyId = hexText(header.keyId),
        .location = describeStoreKeyLocation(state, header.provider, header.keyId),
    };
}

} // namespace korvo::host
