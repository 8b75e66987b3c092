#include "base/Passphrase.h"

#include "base/testing/Hex.h"

#include <gtest/gtest.h>

namespace korvo {
namespace {

// The example of RFC 9106 uses four lanes, so these keys come from the reference implementation's command line.
TEST(Passphrase, GivesTheReferenceKeys)
{
    const auto salt = [](std::string_view text) { return asBytes(text).first<16>(); };
    EXPECT_EQ(hexText(passphraseKey(asBytes("correct horse"), salt("0123456789abcdef"), {3, 19456}).value()),
              "67ee01f70fb4d311dba6fb01a2050e2d6f26a92edc2019c0e121f4c4cd17d2b0");
    EXPECT_EQ(hexText(passphraseKey(asBytes("x"), salt("korvokorvokorvo!"), {1, 8}).value()),
              "9f3760b1773fcb27962c9b6f530b7c613ce37362de3b5c0e14c44d481ea50c7d");
}

TEST(Passphrase, RefusesACostThatIsNone)
{
    const std::array<Byte, 16> salt{};
    EXPECT_EQ(passphraseKey(asBytes("x"), salt, {0, 8}).error(), Error::InvalidLimit);
    EXPECT_EQ(passphraseKey(asBytes("x"), salt, {1, 7}).error(), Error::InvalidLimit);
}

} // namespace
} // namespace korvo
