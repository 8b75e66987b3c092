#include "base/PostQuantum.h"

#include <algorithm>
#include <cassert>

#include <sodium/utils.h>

extern "C" {
#include <crypto_kem/ml-kem-768/clean/api.h>
#include <crypto_sign/ml-dsa-65/clean/api.h>
}

namespace korvo {
namespace {

// The library asks a function for random bytes. While a Draw lives, that function gives out its bytes, on this thread.
thread_local Bytes toDraw;

class Draw {
public:
    explicit Draw(Bytes bytes) noexcept { toDraw = bytes; }
    ~Draw()
    {
        assert(toDraw.empty());
        toDraw = {};
        // The library leaves unpacked keys behind on the stack, of which it uses less than this.
        sodium_stackzero(128 * 1024);
    }
    Draw(const Draw&) = delete;
    Draw& operator=(const Draw&) = delete;
};

} // namespace

extern "C" int PQCLEAN_randombytes(Byte* output, std::size_t size)
{
    assert(size <= toDraw.size());
    std::ranges::copy(toDraw.first(size), output);
    toDraw = toDraw.subspan(size);
    return 0;
}

namespace mldsa65 {

Key::Key(std::span<const Byte, 32> seed) noexcept
{
    const Draw draw(seed);
    PQCLEAN_MLDSA65_CLEAN_crypto_sign_keypair(publicKey_.data(), expanded_.mutableBytes().data());
}

Signature Key::sign(Bytes message, std::string_view context, std::span<const Byte, 32> randomness) const noexcept
{
    assert(context.size() <= 255);
    const Draw draw(randomness);
    Signature signature;
    std::size_t size = signature.size();
    PQCLEAN_MLDSA65_CLEAN_crypto_sign_signature_ctx(signature.data(), &size, message.data(), message.size(),
                                                    asBytes(context).data(), context.size(), expanded_.bytes().data());
    return signature;
}

Outcome check(std::span<const Byte, 1952> key, Bytes message, std::string_view context,
              std::span<const Byte, 3309> signature) noexcept
{
    if (PQCLEAN_MLDSA65_CLEAN_crypto_sign_verify_ctx(signature.data(), signature.size(), message.data(), message.size(),
                                                     asBytes(context).data(), context.size(), key.data())
        != 0)
        return Error::AuthenticationFailed;
    return {};
}

} // namespace mldsa65

namespace mlkem768 {
namespace {

// The key holds 768 numbers of 12 bits, two in three bytes, each below the modulus, and then a seed.
bool isInRange(std::span<const Byte, 1184> key)
{
    constexpr unsigned modulus = 3329;
    for (std::size_t at = 0; at < 1152; at += 3) {
        const unsigned one = key[at] | (key[at + 1] & 15u) << 8;
        const unsigned other = key[at + 1] >> 4 | unsigned{key[at + 2]} << 4;
        if (one >= modulus || other >= modulus)
            return false;
    }
    return true;
}

} // namespace

Key::Key(std::span<const Byte, 64> seed) noexcept
{
    const Draw draw(seed);
    PQCLEAN_MLKEM768_CLEAN_crypto_kem_keypair(publicKey_.data(), expanded_.mutableBytes().data());
}

Secret<32> Key::decapsulate(std::span<const Byte, 1088> encapsulation) const noexcept
{
    const Draw draw({});
    Secret<32> secret;
    PQCLEAN_MLKEM768_CLEAN_crypto_kem_dec(secret.mutableBytes().data(), encapsulation.data(), expanded_.bytes().data());
    return secret;
}

Result<Encapsulated> encapsulate(std::span<const Byte, 1184> key, std::span<const Byte, 32> randomness) noexcept
{
    if (!isInRange(key))
        return Error::InvalidKey;
    const Draw draw(randomness);
    Encapsulated made;
    PQCLEAN_MLKEM768_CLEAN_crypto_kem_enc(made.encapsulation.data(), made.secret.mutableBytes().data(), key.data());
    return made;
}

} // namespace mlkem768

} // namespace korvo
