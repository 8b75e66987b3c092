/*
 * Derives a 32-byte key from a passphrase and a salt with libsodium's Argon2id, at the cost that
 * the caller names.
 */
#include "base/Passphrase.h"

#include "base/Sodium.h"

#include <cerrno>

#include <sodium/crypto_pwhash_argon2id.h>

namespace korvo {

Result<Secret<32>> passphraseKey(Bytes passphrase, std::span<const Byte, 16> salt, PassphraseCost cost) noexcept
{
    useSodium();
    Secret<32> key;
    // Widened before it is multiplied: in 32 bits, 4'194'304 KiB times 1024 would come out as 0.
    const std::size_t memory = std::size_t{cost.memoryKibibytes} * 1024;
    if (crypto_pwhash_argon2id(key.mutableBytes().data(), key.bytes().size(),
                               reinterpret_cast<const char*>(passphrase.data()), passphrase.size(), salt.data(),
                               cost.passes, memory, crypto_pwhash_argon2id_ALG_ARGON2ID13)
        == 0)
        return key;
    return errno == ENOMEM ? Error::OutOfMemory : Error::InvalidLimit;
}

} // namespace korvo
