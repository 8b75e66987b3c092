/*
 * Key exchange and signatures on top of libsodium, which is made ready by `useSodium`. What this
 * code adds is the choice of error: the library only says that a check failed, and the key is then
 * examined to tell a bad key from a bad signature.
 */
#include "base/Curve25519.h"

#include "base/Sodium.h"

#include <algorithm>

#include <sodium/crypto_core_ed25519.h>
#include <sodium/crypto_scalarmult_curve25519.h>
#include <sodium/crypto_sign_ed25519.h>

namespace korvo {
namespace {

// The 255 bits of y, without the sign of x, must be below 2^255 - 19.
bool isCanonical(PublicKeyView key)
{
    // The number is stored with its lowest byte first, and 2^255 - 19 is ed, thirty times ff, then
    // 7f. So with all the upper bytes at their highest, the first byte decides: 0xec is still
    // below, 0xed is the prime itself and refused.
    const bool highestMiddle = std::ranges::all_of(key.subspan<1, 30>(), [](Byte byte) { return byte == 0xff; });
    return (key[31] & 0x7f) != 0x7f || !highestMiddle || key[0] < 0xed;
}

} // namespace

PublicKey x25519PublicKey(SecretKeyView secret) noexcept
{
    useSodium();
    PublicKey key;
    crypto_scalarmult_curve25519_base(key.data(), secret.data());
    return key;
}

Result<Secret<32>> x25519(SecretKeyView secret, PublicKeyView other) noexcept
{
    useSodium();
    Secret<32> common;
    if (crypto_scalarmult_curve25519(common.mutableBytes().data(), secret.data(), other.data()) != 0)
        return Error::InvalidKey;
    return common;
}

Ed25519Key::Ed25519Key(SecretKeyView seed) noexcept
{
    useSodium();
    // The 64 secret bytes are the seed followed by the public key, which is why signing needs
    // nothing but `expanded_`.
    crypto_sign_ed25519_seed_keypair(publicKey_.data(), expanded_.mutableBytes().data(), seed.data());
}

Ed25519Signature Ed25519Key::sign(Bytes message) const noexcept
{
    Ed25519Signature signature;
    crypto_sign_ed25519_detached(signature.data(), nullptr, message.data(), message.size(), expanded_.bytes().data());
    return signature;
}

bool isEd25519PublicKey(PublicKeyView key) noexcept
{
    if (!isCanonical(key))
        return false;
    // Eight times a point of small order is the identity. The library's own check would refuse more than that.
    constexpr PublicKey identity{1};
    PublicKey point;
    std::ranges::copy(key, point.begin());
    // Three doublings give 2, 4 and then 8 times the point.
    for (int doubling = 0; doubling < 3; ++doubling)
        if (crypto_core_ed25519_add(point.data(), point.data(), point.data()) != 0)
            return false; // not on the curve
    return point != identity;
}

Outcome checkEd25519(PublicKeyView key, Bytes message, std::span<const Byte, 64> signature) noexcept
{
    useSodium();
    if (crypto_sign_ed25519_verify_detached(signature.data(), message.data(), message.size(), key.data()) == 0)
        return {};
    return isEd25519PublicKey(key) ? Error::AuthenticationFailed : Error::InvalidKey;
}

} // namespace korvo
