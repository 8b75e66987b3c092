/*
 * Checks X25519 and Ed25519 against results published in their RFCs, and then against keys that
 * must be refused. Inputs and expected values are written in hex and compared as text. The
 * refusals matter as much as the results: each expects the exact error, since callers can tell a
 * bad key from a bad signature by it.
 */
#include "base/Curve25519.h"

#include "base/testing/Hex.h"

#include <gtest/gtest.h>

namespace korvo {
namespace {

using testing::hex;

// RFC 7748, 5.2 and 6.1.
TEST(X25519, GivesThePublishedResults)
{
    EXPECT_EQ(hexText(x25519(hex<32>("a546e36bf0527c9d3b16154b82465edd62144c0ac1fc5a18506a2244ba449ac4"),
                             hex<32>("e6db6867583030db3594c1a424b15f7c726624ec26b3353b10a903a6d0ab1c4c"))
                          .value()),
              "c3da55379de9c6908e94ea4df28d084f32eccf03491c71f754b4075577a28552");

    // This is the public key of the other side; only Bob's half of the exchange is computed, from
    // his secret.
    const auto alice = hex<32>("8520f0098930a754748b7ddcb43ef75a0dbf3a0d26381af4eba4a98eaa9b4e6a");
    const auto bobsSecret = hex<32>("5dafade0eaed6963904de9d7bc9a6208e7f665b912b9747ce6c2049c571ebee6");
    EXPECT_EQ(hexText(x25519PublicKey(bobsSecret)), "de984d9bffbc3688e13f943d2feb4fe154474fb68a278d97b211313d53a00ac5");
    EXPECT_EQ(hexText(x25519(bobsSecret, alice).value()),
              "4a5d9d5ba4ce2de1728e3bf480350f25e07e21c947d19e3376f09b3c1e161742");
}

// X25519 fixes some bits of every secret before use, so even one of zeros works. Another side's
// point of small order, though, must be refused.
TEST(X25519, TakesAnySecretButNoKeyThatForcesTheResult)
{
    const std::array<Byte, 32> zeros{};
    // The clamped zero scalar is 2^254, so it has the same key as that number.
    auto clamped = zeros;
    // Bit 6 of byte 31 is bit 31 * 8 + 6 = 254 of the number.
    clamped[31] = 0x40;
    EXPECT_EQ(x25519PublicKey(zeros), x25519PublicKey(clamped));
    EXPECT_NE(x25519PublicKey(zeros), zeros);

    // The secret doesn't matter here. Fixing the bits makes it a multiple of 8, which takes each
    // of these points to the all-zero result.
    for (const auto* const smallOrder : {"0000000000000000000000000000000000000000000000000000000000000000",
                                         "0100000000000000000000000000000000000000000000000000000000000000",
                                         "e0eb7a7c3b41b8ae1656e3faf19fc46ada098deb9c32b1fd866205165f49b800",
                                         "ecffffffffffffffffffffffffffffffffffffffffffffffffffffffffffff7f"})
        EXPECT_EQ(x25519(clamped, hex<32>(smallOrder)).error(), Error::InvalidKey);
}

// RFC 8032, 7.1, tests 1 and 3.
TEST(Ed25519, GivesThePublishedSignatures)
{
    struct Case {
        std::string_view seed, key, message, signature;
    };
    for (const Case& each :
         {Case{"9d61b19deffd5a60ba844af492ec2cc44449c5697b326919703bac031cae7f60",
               "d75a980182b10ab7d54bfed3c964073a0ee172f3daa62325af021a68f707511a", "",
               "e5564300c360ac729086e2cc806e828a84877f1eb8e5d974d873e065224901555fb8821590a33bacc61e39701cf9b46b"
               "d25bf5f0595bbe24655141438e7a100b"},
          Case{"c5aa8df43f9f837bedb7442f31dcb7b166d38535076f094b85ce3a2e0b4458f7",
               "fc51cd8e6218a1a38da47ed00230f0580816ed13ba3303ac5deb911548908025", "af82",
               "6291d657deec24024827e69c3abe01a30ce548a284743a445e3680d7db5ac3ac18ff9b538d16f290ae67f760984dc659"
               "4a7c15e9716ed28dc027beceea1ec40a"}}) {
        // All of the key comes from the seed, and Ed25519 signatures involve no chance, so both
        // can be compared with the published text exactly.
        const Ed25519Key key(hex<32>(each.seed));
        const ByteVector message = hex(each.message);
        EXPECT_EQ(hexText(key.publicKey()), each.key);
        EXPECT_EQ(hexText(key.sign(message)), each.signature);
        EXPECT_TRUE(isEd25519PublicKey(key.publicKey()));
        EXPECT_TRUE(checkEd25519(key.publicKey(), message, hex<64>(each.signature)).has_value());
        // The key is good and only the message differs, so the error has to be about the
        // signature.
        EXPECT_EQ(checkEd25519(key.publicKey(), asBytes("other"), hex<64>(each.signature)).error(),
                  Error::AuthenticationFailed);
    }
}

TEST(Ed25519, RefusesKeysThatSignForAnything)
{
    struct Case {
        std::string_view what, key;
    };
    // The first four are points of small order. The next three write y as the prime or more, a
    // second form of a smaller number: the lowest byte comes first, so ed is p and f0 is p + 3.
    // The ff in the last byte of the third also sets the sign bit, which the range check has to
    // leave out.
    for (const Case& each :
         {Case{"the identity", "0100000000000000000000000000000000000000000000000000000000000000"},
          Case{"order 2", "ecffffffffffffffffffffffffffffffffffffffffffffffffffffffffffff7f"},
          Case{"order 4", "0000000000000000000000000000000000000000000000000000000000000000"},
          Case{"order 8", "26e8958fc2b227b045c3f489f2ef98f0d5dfac05d3c63339b13802886d53fc05"},
          Case{"y = p", "edffffffffffffffffffffffffffffffffffffffffffffffffffffffffffff7f"},
          Case{"y = p + 3", "f0ffffffffffffffffffffffffffffffffffffffffffffffffffffffffffff7f"},
          Case{"y = 2^255 - 1, and a sign", "ffffffffffffffffffffffffffffffffffffffffffffffffffffffffffffffff"},
          Case{"not on the curve", "0200000000000000000000000000000000000000000000000000000000000000"}}) {
        EXPECT_FALSE(isEd25519PublicKey(hex<32>(each.key))) << each.what;
        // With the identity as key and R, and S = 0, the equation holds for every message.
        Ed25519Signature forged{1};
        // The braces set the first byte to 1 and the other 63 to zero: the first half is R, the
        // second S. The error must blame the key, not the signature.
        EXPECT_EQ(checkEd25519(hex<32>(each.key), asBytes("anything"), forged).error(), Error::InvalidKey)
            << each.what;
    }
}

} // namespace
} // namespace korvo
