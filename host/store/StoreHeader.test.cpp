/*
 * Builds one header from fixed keys and a fixed nonce and checks its exact text, the keys that it
 * gives back and the errors for altered forms. The altered texts are made from the good one by
 * replacing a part, so each case differs from a valid header in one respect.
 */
#include "host/store/StoreHeader.h"

#include <gtest/gtest.h>

namespace korvo::host {
namespace {

// Serves for store keys and master keys alike: in header() the store key is all 1 and the master
// key all 2.
StoreKey keyOf(Byte value)
{
    StoreKey key;
    std::ranges::fill(key.mutableBytes(), value);
    return key;
}

constexpr KeyId id = {0xab, 1, 2, 3};

StoreHeader header()
{
    return buildStoreHeader(StoreKeyProvider::KeyFile, id, keyOf(1), keyOf(2), std::array<Byte, 24>{9}).value();
}

std::string replaced(std::string text, std::string_view part, std::string_view by)
{
    // Takes the first occurrence. For "key_id" that is the header's own, which stands before the
    // slot's.
    const std::size_t place = text.find(part);
    EXPECT_NE(place, std::string::npos) << part;
    return text.replace(place, part.size(), by);
}

// Made with another implementation of HKDF, HChaCha20 and ChaCha20-Poly1305: stored headers must open for ever.
TEST(StoreHeader, StaysTheSameFile)
{
    EXPECT_EQ(encodeStoreHeader(header()).value(),
              R"({"version":2,"key_id":"ab010203000000000000000000000000","provider":"key-file","slots":[)"
              R"({"kind":"store-key","key_id":"ab010203000000000000000000000000",)"
              R"("nonce":"090000000000000000000000000000000000000000000000",)"
              R"("wrapped":"af796b2310a46ed97b691316ad8b3c85395555066ebe1211)"
              R"(d8af23a2c42178e72f5bbd76d81466d1920317363e359008"}],)"
              R"("check":"c93164fbb2d1d77bd903d31bb587420d","pages":"chacha20-v1"})" "\n");
}

TEST(StoreHeader, GivesTheKeysToTheRightStoreKeyOnly)
{
    const StoreHeader read = parseStoreHeader(encodeStoreHeader(header()).value()).value();
    EXPECT_EQ(read, header());
    const StoreKeyMaterial keys = openStoreKeySlot(read, keyOf(1)).value();
    EXPECT_EQ(keys.pageKey, deriveStoreKeyMaterial(keyOf(2)).pageKey);
    // A wrong store key fails while unwrapping, before there is a master key to check.
    EXPECT_EQ(openStoreKeySlot(read, keyOf(3)).error(), Error::StoreKeyMismatch);

    // Somebody wants the next start to write plain pages.
    StoreHeader changed = header();
    // The version is changed along with the cipher, so the pair fits together and the slot still
    // unwraps. What gives the change away is the check value.
    changed.version = 1;
    changed.pages = StorePageCipher::None;
    EXPECT_EQ(openStoreKeySlot(changed, keyOf(1)).error(), Error::StoreKeyMismatch);
}

TEST(StoreHeader, IsReadStrictly)
{
    const std::string good = encodeStoreHeader(header()).value();
    // The text between the brackets: the single slot as an object, without a comma.
    const std::string slot = good.substr(good.find('[') + 1, good.find(']') - good.find('[') - 1);
    const std::string recovery = replaced(slot, "store-key", "recovery");

    // Blanks around the object are accepted, and the store key's slot needn't be the first.
    EXPECT_TRUE(parseStoreHeader(" " + replaced(good, slot, recovery + "," + slot) + " "));
    // A case without an error of its own expects StoreHeaderInvalid. Among them, 4096 blanks after
    // a good header make it too long though blanks are allowed, and three slots stay below the
    // reader's limit of four but hold recovery twice.
    const struct {
        std::string text;
        Error error = Error::StoreHeaderInvalid;
    } cases[] = {
        {""},
        {"{}"},
        {good + "{}"},
        {good + std::string(4096, ' ')},
        {good.substr(0, good.size() / 2)},
        {replaced(good, "{", "{\"comment\":1,")},
        {replaced(good, "{", "{\"version\":2,")},
        {replaced(good, "\"version\":2", "\"version\":3"), Error::StoreHeaderUnsupported},
        {replaced(good, "\"version\":2", "\"version\":1")},
        {replaced(good, "chacha20-v1", "none")},
        {replaced(good, "key-file", "key_file")},
        {replaced(good, "\"key-file\"", "3")},
        {replaced(good, "\"key_id\":\"ab", "\"key_id\":\"ac")}, // the slot's differs
        {replaced(good, "\"key_id\":\"ab", "\"key_id\":\"AB")},
        {replaced(good, "\"nonce\":\"09", "\"nonce\":\"")},
        {replaced(good, slot, "")},
        {replaced(good, slot, recovery)},
        {replaced(good, slot, slot + "," + slot)},
        {replaced(good, slot, slot + "," + recovery + "," + recovery)},
    };
    for (const auto& each : cases)
        EXPECT_EQ(parseStoreHeader(each.text).error(), each.error) << each.text;
}

} // namespace
} // namespace korvo::host
