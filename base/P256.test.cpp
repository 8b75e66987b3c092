/*
 * Runs the P-256 checks on published signatures, then on signatures and keys that are spoiled in
 * one way or another. A spoiled signature must give another error than a spoiled key.
 */
#include "base/P256.h"

#include "base/testing/Hex.h"

#include <gtest/gtest.h>

namespace korvo {
namespace {

using testing::hex;

// The key and two signatures of RFC 6979, A.2.5; the first has the larger s of its two forms.
constexpr std::string_view key = "0460fed4ba255a9d31c961eb74c6356d68c049b8923b61fa6ce669622e60f29fb6"
                                 "7903fe1008b8bc99a41ae9e95628bc64f2f1b20c2d7e9f5177a3c294d4462299";
constexpr std::string_view sample = "efd48b2aacb6a8fd1140dd9cd45e81d69d2c877b56aaf991c34d0ea84eaf3716"
                                    "f7cb1c942d657c41d436c7a1b6e29f65f3e900dbb9aff4064dc4ab2f843acda8";
constexpr std::string_view test = "f1abb023518351cd71d881567b1ea663ed3efcf6c5132b354f28d3b0b7d38367"
                                  "019f4113742a2b14bd25926b49c649155f267e60d3814b4c0cc84250e46f0083";

TEST(P256, ChecksThePublishedSignatures)
{
    EXPECT_TRUE(checkP256(hex<65>(key), asBytes("sample"), hex<64>(sample)).has_value());
    EXPECT_TRUE(checkP256(hex<65>(key), asBytes("test"), hex<64>(test)).has_value());
    EXPECT_EQ(checkP256(hex<65>(key), asBytes("Test"), hex<64>(test)).error(), Error::AuthenticationFailed);
    // Here s begins with f7, above the 7f of half the order, and in the next line with 01. Both
    // signatures passed above, so checkP256 doesn't ask for the low form.
    EXPECT_FALSE(isLowP256Signature(hex<64>(sample)));
    EXPECT_TRUE(isLowP256Signature(hex<64>(test)));
}

TEST(P256, RefusesNumbersOutOfRange)
{
    const std::string zero(64, '0');
    const std::string order = "ffffffff00000000ffffffffffffffffbce6faada7179e84f3b9cac2fc632551";
    const std::string r(test.substr(0, 64)), s(test.substr(64));
    // r and s must lie between 1 and the order less one. Every pair breaks this with a 0, the
    // order itself or, with 64 digits f, a number above it.
    for (const auto& signature : {zero + zero, r + zero, zero + s, order + s, r + order, std::string(128, 'f')})
        EXPECT_EQ(checkP256(hex<65>(key), asBytes("test"), hex<64>(signature)).error(), Error::AuthenticationFailed);
}

TEST(P256, RefusesWhatIsNoPointOrAnotherForm)
{
    EXPECT_TRUE(isP256PublicKey(hex<65>(key)));
    auto offTheCurve = hex<65>(key);
    // Changes Y by one. For the same X the curve has just one other Y, the prime less Y, and this
    // isn't it.
    offTheCurve[64] ^= 1;
    auto hybrid = hex<65>(key);
    // 7 is the right mark for a hybrid point with an odd Y, and this Y ends in 0x99, so nothing
    // but the form is wrong.
    hybrid[0] = 7;
    auto aboveTheField = hex<65>(key);
    std::ranges::fill(MutableBytes(aboveTheField).subspan(1, 32), 0xff);
    for (const auto& refused : {offTheCurve, hybrid, aboveTheField, std::array<Byte, 65>{4}, std::array<Byte, 65>{}}) {
        EXPECT_FALSE(isP256PublicKey(refused));
        EXPECT_EQ(checkP256(refused, asBytes("test"), hex<64>(test)).error(), Error::InvalidKey);
    }
}

} // namespace
} // namespace korvo
