/*
 * Seals and opens with libsodium's detached functions, the nonce length choosing the cipher at
 * compile time. Both methods check the sizes before they touch `into`, and keep the tag right
 * behind the ciphertext.
 */
#include "base/Aead.h"

#include "base/Sodium.h"

#include <sodium/crypto_aead_chacha20poly1305.h>
#include <sodium/crypto_aead_xchacha20poly1305.h>

namespace korvo {

template <std::size_t nonceLength>
Result<MutableBytes> ChaChaPoly<nonceLength>::seal(Key key, Nonce nonce, Bytes context, Bytes plain,
                                                   MutableBytes into) noexcept
{
    constexpr auto encrypt = nonceLength == 12 ? crypto_aead_chacha20poly1305_ietf_encrypt_detached
                                               : crypto_aead_xchacha20poly1305_ietf_encrypt_detached;
    // The first test keeps the subtraction from wrapping, and subtracting avoids a sum that could
    // overflow. With 19 bytes of room, 3 bytes of text fit and 4 don't.
    if (into.size() < tagSize || into.size() - tagSize < plain.size())
        return Error::BufferTooSmall;
    useSodium();
    // The first null is for the tag's length, which is fixed; the second is a secret nonce that
    // these ciphers don't use.
    encrypt(into.data(), into.data() + plain.size(), nullptr, plain.data(), plain.size(), context.data(),
            context.size(), nullptr, nonce.data(), key.data());
    return into.first(plain.size() + tagSize);
}

template <std::size_t nonceLength>
Result<MutableBytes> ChaChaPoly<nonceLength>::open(Key key, Nonce nonce, Bytes context, Bytes sealed,
                                                   MutableBytes into) noexcept
{
    constexpr auto decrypt = nonceLength == 12 ? crypto_aead_chacha20poly1305_ietf_decrypt_detached
                                               : crypto_aead_xchacha20poly1305_ietf_decrypt_detached;
    // Anything shorter than a tag can't be genuine, and the length below would wrap.
    if (sealed.size() < tagSize)
        return Error::AuthenticationFailed;
    const std::size_t length = sealed.size() - tagSize;
    if (into.size() < length)
        return Error::BufferTooSmall;
    useSodium();
    // The tag is checked before anything is decrypted, and a wrong one zeroes the output.
    if (decrypt(into.data(), nullptr, sealed.data(), length, sealed.data() + length, context.data(), context.size(),
                nonce.data(), key.data())
        != 0)
        return Error::AuthenticationFailed;
    return into.first(length);
}

// The templates are defined in this file alone, so another nonce length would need its own line
// here to link.
template struct ChaChaPoly<12>;
template struct ChaChaPoly<24>;

} // namespace korvo
