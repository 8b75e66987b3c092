/*
 * Derives all of a store's working keys from its master key, and reads a key from its hexadecimal
 * text.
 */
#include "host/store/StoreKeys.h"

#include "base/Hash.h"
#include "base/Text.h"

namespace korvo::host {

StoreKeyMaterial deriveStoreKeyMaterial(const MasterKey& master)
{
    const Secret<32> root = hkdfExtract<Sha256>({}, master);
    // The label alone sets the outputs apart, so each must be unique. Changing one gives another
    // key, and what was sealed or encrypted with the old one can't be opened.
    const auto derive = [&root](std::string_view label, MutableBytes into) {
        hkdfExpand<Sha256>(root, asBytes(label), into);
    };
    StoreKeyMaterial keys;
    derive("korvo host store v1 id", keys.valueKeyId);
    derive("korvo host store v1 values", keys.sealingKey.mutableBytes());
    derive("korvo host store v1 check", keys.check);
    derive("korvo host store v1 check chacha20-v1", keys.pagesCheck);
    derive("korvo host store v1 pages", keys.pageKey.mutableBytes());
    return keys;
}

Result<Secret<32>> decodeHex32Alt(std::string_view text)
{
    Secret<32> key;
    if (!readHex(text, key.mutableBytes()) || key.isZero())
        return Error::InvalidDevice;
    return key;
}

} // namespace korvo::host
