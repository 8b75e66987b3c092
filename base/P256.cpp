/*
 * Checks P-256 keys and signatures with OpenSSL. The raw 65 bytes of a key become an EVP_PKEY,
 * which also proves that they are a point of the curve, and the raw 64 bytes of a signature become
 * DER; both then go into one verification. OpenSSL's objects are held by owning pointers, so an
 * early return frees them.
 */
#include "base/P256.h"

#include <algorithm>
#include <array>
#include <memory>

#include <openssl/core_names.h>
#include <openssl/ecdsa.h>
#include <openssl/err.h>
#include <openssl/evp.h>
#include <openssl/param_build.h>

namespace korvo {
namespace {

// Makes a C function that frees something part of the deleter's type, so the pointer needn't carry
// it along. unique_ptr doesn't call it for null.
template <auto release>
struct Release {
    template <class T>
    void operator()(T* owned) const
    {
        release(owned);
    }
};

template <class T, auto release>
using Owned = std::unique_ptr<T, Release<release>>;

using Key = Owned<EVP_PKEY, EVP_PKEY_free>;

// Nothing, unless the bytes are a point of the curve.
Key readKey(P256PublicKeyView bytes)
{
    // OpenSSL would also read the hybrid form, which has the same length and begins with 6 or 7.
    constexpr Byte uncompressed = 4;
    if (bytes[0] != uncompressed)
        return nullptr;
    // An array, since the parameter takes a pointer to mutable characters; the length 0 below lets
    // OpenSSL measure the string.
    char group[] = "P-256";
    const std::array parameters = {
        OSSL_PARAM_construct_utf8_string(OSSL_PKEY_PARAM_GROUP_NAME, group, 0),
        OSSL_PARAM_construct_octet_string(OSSL_PKEY_PARAM_PUB_KEY, const_cast<Byte*>(bytes.data()), bytes.size()),
        OSSL_PARAM_construct_end(),
    };
    const Owned<EVP_PKEY_CTX, EVP_PKEY_CTX_free> context(EVP_PKEY_CTX_new_from_name(nullptr, "EC", nullptr));
    EVP_PKEY* key = nullptr;
    if (context && EVP_PKEY_fromdata_init(context.get()) == 1)
        EVP_PKEY_fromdata(context.get(), &key, EVP_PKEY_PUBLIC_KEY, const_cast<OSSL_PARAM*>(parameters.data()));
    return Key(key);
}

// OpenSSL reads signatures only as a DER sequence of the two numbers. Returns its length, 0 if it couldn't be made.
std::size_t writeDer(P256SignatureView signature, std::array<Byte, 72>& into)
{
    const Owned<ECDSA_SIG, ECDSA_SIG_free> numbers(ECDSA_SIG_new());
    Owned<BIGNUM, BN_free> r(BN_bin2bn(signature.data(), 32, nullptr));
    Owned<BIGNUM, BN_free> s(BN_bin2bn(signature.data() + 32, 32, nullptr));
    // ECDSA_SIG_set0 takes over both numbers only if it succeeds. Until then r and s must stay
    // owned here, and afterwards they must be released, or they would be freed twice.
    if (!numbers || !r || !s || ECDSA_SIG_set0(numbers.get(), r.get(), s.get()) != 1)
        return 0;
    (void)r.release();
    (void)s.release();
    // i2d_ECDSA_SIG moves the pointer it gets past what it wrote, so it gets one of its own.
    Byte* to = into.data();
    return static_cast<std::size_t>(std::max(0, i2d_ECDSA_SIG(numbers.get(), &to)));
}

} // namespace

bool isP256PublicKey(P256PublicKeyView key) noexcept
{
    const bool read = readKey(key) != nullptr;
    ERR_clear_error();
    return read;
}

bool isLowP256Signature(P256SignatureView signature) noexcept
{
    // Half of the group's order, rounded down.
    constexpr std::array<Byte, 32> half = {0x7f, 0xff, 0xff, 0xff, 0x80, 0x00, 0x00, 0x00, 0x7f, 0xff, 0xff,
                                           0xff, 0xff, 0xff, 0xff, 0xff, 0xde, 0x73, 0x7d, 0x56, 0xd3, 0x8b,
                                           0xcf, 0x42, 0x79, 0xdc, 0xe5, 0x61, 0x7e, 0x31, 0x92, 0xa8};
    // Big-endian numbers of equal length compare like their bytes. An s of exactly half still
    // counts as low.
    return std::memcmp(signature.data() + 32, half.data(), half.size()) <= 0;
}

Outcome checkP256(P256PublicKeyView key, Bytes message, P256SignatureView signature) noexcept
{
    const Key read = readKey(key);
    // A number takes at most 2 + 33 bytes, with a zero in front when its top bit is set, and the
    // sequence's header 2: 2 + 2 * 35 = 72.
    std::array<Byte, 72> der;
    const std::size_t derSize = writeDer(signature, der);
    const Owned<EVP_MD_CTX, EVP_MD_CTX_free> context(EVP_MD_CTX_new());
    const bool valid = read && derSize != 0 && context
        && EVP_DigestVerifyInit(context.get(), nullptr, EVP_sha256(), nullptr, read.get()) == 1
        && EVP_DigestVerify(context.get(), der.data(), derSize, message.data(), message.size()) == 1;
    // What OpenSSL noted about a refusal would surface in this thread's next TLS call.
    ERR_clear_error();
    if (valid)
        return {};
    return read ? Error::AuthenticationFailed : Error::InvalidKey;
}

} // namespace korvo
