/*
 * Checks the hashes, and the HMAC and HKDF built from them, against published results written as
 * hexadecimal text. Where no published value is needed, a text fed in two pieces is compared with
 * the same text fed whole. The lengths are chosen around the block sizes, since that is where
 * buffering between calls can go wrong.
 */
#include "base/Hash.h"

#include "base/testing/Hex.h"

#include <gtest/gtest.h>

#include <string>

namespace korvo {
namespace {

using testing::hex;

// The examples published with FIPS 180 and FIPS 202, the last one longer than a block.
TEST(Hash, GivesThePublishedDigests)
{
    // A literal is taken as a string_view, so its closing null character is not hashed.
    EXPECT_EQ(hexText(digest<Sha256>("abc")), "ba7816bf8f01cfea414140de5dae2223b00361a396177a9cb410ff61f20015ad");
    EXPECT_EQ(hexText(digest<Sha256>("abcdbcdecdefdefgefghfghighijhijkijkljklmklmnlmnomnopnopq")),
              "248d6a61d20638b8e5c026930c3e6039a33ce45964ff2167f6ecedd419db06c1");
    EXPECT_EQ(hexText(digest<Sha512>("abc")),
              "ddaf35a193617abacc417349ae20413112e6fa4e89a97ea20a9eeee64b55d39a"
              "2192992a274fc1a836ba3c23a3feebbd454d4423643ce80e2a9ac94fa54ca49f");

    // 200 bytes are more than the sponge's rate of 136, so they take one full block and 64 bytes
    // of a second.
    const std::string long1600Bits(200, '\xa3');
    EXPECT_EQ(hexText(digest<Sha3_256>("")), "a7ffc6f8bf1ed76651c14756a061d662f580ff4de43b49fa82d80a4b80f8434a");
    EXPECT_EQ(hexText(digest<Sha3_256>("abc")), "3a985da74fe225b2045c172d6bd390bd855f086e3e9d525b46bfe24511431532");
    EXPECT_EQ(hexText(digest<Sha3_256>(long1600Bits)),
              "79f38adec5c20307a98ef76e8324afbfd46cfd81b22e3973c65fa1bd9de31787");
}

TEST(Hash, ShakeGivesAsMuchAsAskedFor)
{
    std::array<Byte, 64> start;
    Shake256 empty;
    empty.read(start);
    EXPECT_EQ(hexText(start), "46b9dd2b0ba88d13233b3feb743eeb243fcd52ea62b81b82b50c27646ed5762f"
                              "d75dc4ddd8c0f200cb05019d67b592f6fc821c49479ab48640292eacb3b7c4be");

    // Read piece by piece, past two blocks.
    std::array<Byte, 300> output;
    // Six reads of 50 bytes cross the block ends at 136 and 272, in the third and the sixth read.
    // The last 32 bytes, 268 to 299, lie on both sides of the second one.
    Shake256 shake;
    shake.add(std::string(200, '\xa3'));
    for (std::size_t at = 0; at < output.size(); at += 50)
        shake.read(MutableBytes(output).subspan(at, 50));
    EXPECT_EQ(hexText(Bytes(output).first(16)), "cd8a920ed141aa0407a22d59288652e9");
    EXPECT_EQ(hexText(Bytes(output).last(32)), "a5e4fa0514ae974d8c2648513b5db494cea847156d277ad0e141c24c7839064c");
}

TEST(Hash, PiecesCountAsOneText)
{
    const std::string text(1000, 'k');
    // 0 makes the first piece empty and 999 leaves one byte for the second. 63 and 64 lie at the
    // block end of SHA-256, 135 to 137 around that of SHA3-256.
    for (const std::size_t cut : {0, 1, 63, 64, 135, 136, 137, 999}) {
        const std::string_view one = std::string_view(text).substr(0, cut), other = std::string_view(text).substr(cut);
        EXPECT_EQ(digest<Sha256>(one, other), digest<Sha256>(text));
        EXPECT_EQ(digest<Sha512>(one, other), digest<Sha512>(text));
        EXPECT_EQ(digest<Sha3_256>(one, other), digest<Sha3_256>(text));
    }
}

// RFC 4231, the first case and the one with a key longer than a block.
TEST(Hash, HmacGivesThePublishedCodes)
{
    // Parentheses, not braces: 20 and 131 are counts here. 131 is longer than the blocks of both
    // hashes, 64 and 128, so the long key is hashed first in either case.
    const ByteVector key(20, 0x0b), longKey(131, 0xaa);
    constexpr std::string_view longKeyText = "Test Using Larger Than Block-Size Key - Hash Key First";
    EXPECT_EQ(hexText(hmac<Sha256>(key, "Hi There")),
              "b0344c61d8db38535ca8afceaf0bf12b881dc200c9833da726e9376c2e32cff7");
    EXPECT_EQ(hexText(hmac<Sha256>(longKey, longKeyText)),
              "60e431591ee0b67f0d8a26aacbf5b77f8e0bc6213728c5140546040f0ee37f54");
    // The message comes in two pieces here and must give the code of the whole text.
    EXPECT_EQ(hexText(hmac<Sha512>(key, "Hi ", "There")),
              "87aa7cdea5ef619d4ff0b4241a1d6cb02379f4e2ce4ec2787ad0b30545e17cde"
              "daa833b7d6b8a702038b274eaea3f4e4be9d914eeb61f1702e696c203a126854");
    EXPECT_EQ(hexText(hmac<Sha512>(longKey, longKeyText)),
              "80b24263c7c1a3ebb71493c1dd7be8b49b46d1f41b4aeec1121b013783f8f352"
              "6b56d037e05f2598bd0fd2215d6a1e5295e64f73f63f0aec8b915a985d786598");
}

// RFC 5869, with salt and purpose and without.
TEST(Hash, HkdfGivesThePublishedKeys)
{
    const ByteVector material(22, 0x0b);
    const auto key = hkdfExtract<Sha256>(hex("000102030405060708090a0b0c"), material);
    EXPECT_EQ(hexText(key), "077709362c2e32df0ddc3f0dc47bba6390b6c73bb50f9c3122ec844ad7c2b3e5");
    // 42 bytes need a second block of SHA-256, of which only 10 bytes are used.
    EXPECT_EQ(hexText(hkdfExpand<Sha256, 42>(key, hex("f0f1f2f3f4f5f6f7f8f9"))),
              "3cb25f25faacd57a90434f64d0362f2a2d2d0a90cf1a5a4c5db02d56ecc4c5bf34007208d5b887185865");
    // An empty salt becomes a block of zeros in the HMAC. The extracted key is a temporary, which
    // lives until the whole expression is done.
    EXPECT_EQ(hexText(hkdfExpand<Sha256, 42>(hkdfExtract<Sha256>({}, material), {})),
              "8da4e775a563c18f715f802a063c5a31b8a11f5c5ee1879ec3454e5f3c738d2d9d201395faa4b61a96c8");
}

} // namespace
} // namespace korvo
