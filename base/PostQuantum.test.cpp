/*
 * Compares ML-KEM-768 and ML-DSA-65 with published hashes over many runs, and checks what they
 * must refuse. SHAKE128 serves on both sides: one instance without input yields the seeds and
 * other inputs, a second one takes in keys and results in a fixed order. A single differing byte
 * in any run would change the final hash.
 */
#include "base/PostQuantum.h"

#include "base/testing/Hex.h"

#include <gtest/gtest.h>

#include <openssl/evp.h>

namespace korvo {
namespace {

// SHAKE128, which draws the inputs of the published accumulated vectors and takes in the results.
class Shake128 {
public:
    // The member's initializer has made the context by the time this body runs.
    Shake128() { EVP_DigestInit_ex(context_, EVP_shake128(), nullptr); }
    ~Shake128() { EVP_MD_CTX_free(context_); }
    Shake128(const Shake128&) = delete;
    Shake128& operator=(const Shake128&) = delete;

    void add(Bytes bytes) { EVP_DigestUpdate(context_, bytes.data(), bytes.size()); }
    // Ends the hash, so an instance is read once. The tests therefore draw the bytes for all runs
    // in one go and cut them up.
    ByteVector read(std::size_t size)
    {
        ByteVector output(size);
        EVP_DigestFinalXOF(context_, output.data(), size);
        return output;
    }

private:
    EVP_MD_CTX* context_ = EVP_MD_CTX_new();
};

// One hash over the keys and results of a hundred runs, published so that every implementation can compare itself.
TEST(MlKem768, AgreesWithTheAccumulatedVectors)
{
    constexpr std::size_t runs = 100;
    // A run uses 64 bytes as the key's seed, 32 as randomness and 1088 as a made-up encapsulation:
    // 1184, or 118'400 for the hundred.
    const ByteVector drawn = Shake128().read(runs * (64 + 32 + 1088));
    ByteReader inputs(drawn);
    Shake128 results;
    for (std::size_t run = 0; run < runs; ++run) {
        const mlkem768::Key key(inputs.bytes(64).value().first<64>());
        // The order of these additions belongs to the published hash: public key, encapsulation,
        // its secret, then the secret from the random bytes.
        results.add(key.publicKey());
        const auto made = mlkem768::encapsulate(key.publicKey(), inputs.bytes(32).value().first<32>()).value();
        results.add(made.encapsulation);
        results.add(made.secret);
        EXPECT_EQ(key.decapsulate(made.encapsulation), made.secret);
        // Random bytes in place of an encapsulation give a secret too, another one.
        results.add(key.decapsulate(inputs.bytes(1088).value().first<1088>()));
    }
    EXPECT_EQ(hexText(results.read(32)), "1114b1b6699ed191734fa339376afa7e285c9e6acf6ff0177d346696ce564415");
}

TEST(MlKem768, RefusesAKeyOutOfRange)
{
    const std::array<Byte, 64> seed{};
    const std::array<Byte, 32> randomness{};
    auto key = mlkem768::Key(seed).publicKey();
    // The last of the 12-bit numbers has its low four bits in the upper half of byte 1150 and the
    // rest in byte 1151. It becomes 15 + 255 * 16 = 4095, above the modulus 3329, while its
    // neighbour in the lower half of byte 1150 stays as it was.
    key[1151] = 0xff;
    key[1150] |= 0xf0;
    EXPECT_EQ(mlkem768::encapsulate(key, randomness).error(), Error::InvalidKey);
}

TEST(MlDsa65, AgreesWithTheAccumulatedVectors)
{
    constexpr std::size_t runs = 100;
    // Signing gets zeros as randomness, so a run draws nothing but the 32 bytes of its key's seed.
    const ByteVector seeds = Shake128().read(runs * 32);
    const std::array<Byte, 32> noRandomness{};
    Shake128 results;
    for (std::size_t run = 0; run < runs; ++run) {
        const mldsa65::Key key(Bytes(seeds).subspan(run * 32).first<32>());
        const auto signature = key.sign({}, "", noRandomness);
        results.add(key.publicKey());
        results.add(signature);
        EXPECT_TRUE(mldsa65::check(key.publicKey(), {}, "", signature).has_value());
    }
    EXPECT_EQ(hexText(results.read(32)), "8358a1843220194417cadbc2651295cd8fc65125b5a5c1a239a16dc8b57ca199");
}

TEST(MlDsa65, SignsForOneContextAndMessage)
{
    const std::array<Byte, 32> seed{1}, randomness{2}, noRandomness{};
    const mldsa65::Key key(seed);
    auto signature = key.sign(asBytes("message"), "context", randomness);
    // Randomness changes the signature's bytes; the next line shows that it still verifies.
    EXPECT_NE(signature, key.sign(asBytes("message"), "context", noRandomness));
    EXPECT_TRUE(mldsa65::check(key.publicKey(), asBytes("message"), "context", signature).has_value());
    EXPECT_EQ(mldsa65::check(key.publicKey(), asBytes("message"), "other", signature).error(),
              Error::AuthenticationFailed);
    EXPECT_EQ(mldsa65::check(key.publicKey(), asBytes("Message"), "context", signature).error(),
              Error::AuthenticationFailed);
    signature[3308] ^= 1;
    EXPECT_EQ(mldsa65::check(key.publicKey(), asBytes("message"), "context", signature).error(),
              Error::AuthenticationFailed);
}

} // namespace
} // namespace korvo
