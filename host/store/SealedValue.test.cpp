/*
 * Seals short texts under fixed keys and checks that they open with the same keys and context, and
 * which error each kind of change gives. The fixture's seal goes through sealText, so the offsets
 * used here count digits of the text form, two for each byte of the record after the six
 * characters of the prefix.
 */
#include "host/store/SealedValue.h"

#include "base/testing/SeededRandom.h"

#include <gtest/gtest.h>

namespace korvo::host {
namespace {

constexpr std::string_view place = "meta/remote_secret";

StoreKeyMaterial keysOf(Byte master)
{
    MasterKey key;
    std::ranges::fill(key.mutableBytes(), master);
    return deriveStoreKeyMaterial(key);
}

class SealedValue : public ::testing::Test {
protected:
    std::string seal(std::string_view plain, std::string_view context = place)
    {
        return sealText(keys, context, random, asBytes(plain)).value();
    }

    const StoreKeyMaterial keys = keysOf(1);
    korvo::testing::SeededRandom random;
};

TEST_F(SealedValue, OpensOnlyInItsPlaceAndStore)
{
    const std::string sealed = seal("thirty-two bytes of some secret!");
    // 6 + 2 * (32 + 61) = 192.
    EXPECT_EQ(sealed.size(), 192);
    EXPECT_EQ(openSealedText(keys, place, sealed).value().text(), "thirty-two bytes of some secret!");
    EXPECT_NE(sealed, seal("thirty-two bytes of some secret!")); // a nonce serves once

    EXPECT_EQ(openSealedText(keys, "meta/other", sealed).error(), Error::StoreSealInvalid);
    EXPECT_EQ(openSealedText(keysOf(2), place, sealed).error(), Error::StoreKeyMismatch);
    EXPECT_EQ(openSealedText(keys, place, seal("")).value().size(), 0);
    // An empty value still has its head and tag: 6 + 2 * 61 = 128.
    EXPECT_EQ(seal("").size(), 128);
}

TEST_F(SealedValue, ShowsEveryChange)
{
    const std::string sealed = seal("secret");
    // The same first byte, 0x4b, spelled with an upper-case digit: a sealed text has one spelling.
    const std::string upper = "krvs1:4B" + sealed.substr(8);
    for (const std::string& text : {std::string(), std::string("krvs1:"), "krvs2:" + sealed.substr(6), sealed + "00",
                                    sealed + "0", sealed.substr(0, sealed.size() - 2), upper})
        EXPECT_EQ(openSealedText(keys, place, text).error(), Error::StoreSealInvalid) << text;

    for (std::size_t digit = 6; digit < sealed.size(); ++digit) {
        std::string changed = sealed;
        // The new digit differs from the old one and is still hexadecimal, so the error comes from
        // the record's content and not from reading its digits.
        changed[digit] = changed[digit] == '0' ? '1' : '0';
        // The key id is bytes 5 to 20 of the record, thus digits 16 to 47 of the text. A change
        // there looks like another store's key.
        const bool inKeyId = digit >= 6 + 2 * 5 && digit < 6 + 2 * 21;
        const Error expected = inKeyId ? Error::StoreKeyMismatch : Error::StoreSealInvalid;
        EXPECT_EQ(openSealedText(keys, place, changed).error(), expected) << digit;
    }
}

TEST_F(SealedValue, TakesContextsOfOneTo64Bytes)
{
    const std::string longest(64, 'c');
    EXPECT_TRUE(openSealedText(keys, longest, seal("x", longest)));
    EXPECT_EQ(sealText(keys, longest + "c", random, {}).error(), Error::StoreSealInvalid);
    EXPECT_EQ(sealText(keys, "", random, {}).error(), Error::StoreSealInvalid);
}

} // namespace
} // namespace korvo::host
