/*
 * Runs each test with both ciphers: against published results, against input changed in one place,
 * and with too little room. `Example` holds what differs between the ciphers, and the fixture
 * turns its hex into bytes.
 */
#include "base/Aead.h"

#include "base/testing/Hex.h"

#include <gtest/gtest.h>

namespace korvo {
namespace {

using testing::hex;

constexpr std::string_view sunscreen = "Ladies and Gentlemen of the class of '99: If I could offer you only one tip "
                                       "for the future, sunscreen would be it.";

// RFC 8439 (2.8.2) and the XChaCha draft (A.3.1) seal one text under one key and context.
template <class Cipher>
struct Example;

template <>
struct Example<ChaCha20Poly1305> {
    static constexpr std::string_view nonce = "070000004041424344454647";
    // 130 bytes: 114 of ciphertext, as many as the text has, then the tag of 16.
    static constexpr std::string_view sealed =
        "d31a8d34648e60db7b86afbc53ef7ec2a4aded51296e08fea9e2b5a736ee62d63dbea45e8ca9671282fafb69da92728b"
        "1a71de0a9e060b2905d6a5b67ecd3b3692ddbd7f2d778b8c9803aee328091b58fab324e4fad675945585808b4831d7bc"
        "3ff4def08e4b7a9de576d26586cec64b61161ae10b594f09e26a7e902ecbd0600691";
};

template <>
struct Example<XChaCha20Poly1305> {
    static constexpr std::string_view nonce = "404142434445464748494a4b4c4d4e4f5051525354555657";
    static constexpr std::string_view sealed =
        "bd6d179d3e83d43b9576579493c0e939572a1700252bfaccbed2902c21396cbb731c7f1b0b4aa6440bf3a82f4eda7e39"
        "ae64c6708c54c216cb96b72e1213b4522f8c9ba40db5d945b11b69b982c1bb9e3f3fac2bc369488f76b2383565d3fff9"
        "21f9664c97637da9768812f615c68b13b52ec0875924c1c7987947deafd8780acf49";
};

template <class Cipher>
class Aead : public ::testing::Test {
protected:
    const std::array<Byte, 32> key = hex<32>("808182838485868788898a8b8c8d8e8f909192939495969798999a9b9c9d9e9f");
    const std::array<Byte, Cipher::nonceSize> nonce = hex<Cipher::nonceSize>(Example<Cipher>::nonce);
    const ByteVector context = hex("50515253c0c1c2c3c4c5c6c7");
    const ByteVector sealed = hex(Example<Cipher>::sealed);
};

using Ciphers = ::testing::Types<ChaCha20Poly1305, XChaCha20Poly1305>;
TYPED_TEST_SUITE(Aead, Ciphers);

TYPED_TEST(Aead, SealsAndOpensThePublishedText)
{
    ByteVector into(sunscreen.size() + 16);
    EXPECT_EQ(hexText(TypeParam::seal(this->key, this->nonce, this->context, asBytes(sunscreen), into).value()),
              Example<TypeParam>::sealed);
    // Opens in place: `into` is both the sealed input and the output.
    EXPECT_EQ(asText(TypeParam::open(this->key, this->nonce, this->context, into, into).value()), sunscreen);

    // In place again, with more room than needed.
    into.resize(200);
    // Opening left the plain text at the front, and `resize` keeps it. The view is taken after
    // `resize`, which may move the storage.
    const Bytes plain = Bytes(into).first(sunscreen.size());
    // The result must be the 130 bytes written, not all 200 of the range.
    EXPECT_EQ(hexText(TypeParam::seal(this->key, this->nonce, this->context, plain, into).value()),
              Example<TypeParam>::sealed);
}

TYPED_TEST(Aead, RefusesWhatWasChangedAndLeavesNoPlainText)
{
    const auto refuses = [&](Bytes key, Bytes nonce, Bytes context, Bytes sealed) {
        // Filled with 0x55, so that zeros found later were written by `open` and weren't there
        // from the start.
        ByteVector into(sealed.size(), 0x55);
        const auto opened = TypeParam::open(key.template first<32>(), nonce.template first<TypeParam::nonceSize>(),
                                            context, sealed, into);
        // Only the part meant for plain text has to be zero; the last 16 bytes aren't looked at.
        if (sealed.size() >= 16)
            into.resize(sealed.size() - 16);
        // Input shorter than a tag is refused before `into` is written, so there the filling stays
        // and isn't checked.
        return !opened && opened.error() == Error::AuthenticationFailed
            && (sealed.size() < 16 || std::ranges::all_of(into, [](Byte byte) { return byte == 0; }));
    };
    // Flips one bit in a copy, so that each case below differs from the valid input in a single
    // place.
    const auto changed = [](Bytes bytes, std::size_t at) {
        ByteVector other(bytes.begin(), bytes.end());
        other[at] ^= 1;
        return other;
    };
    const Bytes sealed = this->sealed;
    EXPECT_TRUE(refuses(changed(this->key, 31), this->nonce, this->context, sealed));
    EXPECT_TRUE(refuses(this->key, changed(this->nonce, 0), this->context, sealed));
    EXPECT_TRUE(refuses(this->key, this->nonce, changed(this->context, 5), sealed));
    // Byte 0 belongs to the ciphertext, the last byte to the tag.
    EXPECT_TRUE(refuses(this->key, this->nonce, this->context, changed(sealed, 0)));
    EXPECT_TRUE(refuses(this->key, this->nonce, this->context, changed(sealed, sealed.size() - 1)));
    // With one byte gone, the tag is read from one place too early and takes in the last byte of
    // the ciphertext.
    EXPECT_TRUE(refuses(this->key, this->nonce, this->context, sealed.first(sealed.size() - 1)));
    EXPECT_TRUE(refuses(this->key, this->nonce, this->context, sealed.first(15)));
}

TYPED_TEST(Aead, NeedsRoom)
{
    // Exactly 3 bytes of text and 16 of tag, so a fourth letter is one too many.
    std::array<Byte, 19> into;
    EXPECT_TRUE(TypeParam::seal(this->key, this->nonce, {}, asBytes("abc"), into).has_value());
    EXPECT_EQ(TypeParam::seal(this->key, this->nonce, {}, asBytes("abcd"), into).error(), Error::BufferTooSmall);
    // Opening needs 114 bytes here, and the lack of room is reported before the tag is looked at.
    EXPECT_EQ(TypeParam::open(this->key, this->nonce, this->context, this->sealed, into).error(),
              Error::BufferTooSmall);
}

} // namespace
} // namespace korvo
