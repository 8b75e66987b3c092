/*
 * Holds the text conversions to fixed examples in both directions, and to lists of near misses
 * that must be refused. Since a value should have one text only, the refused forms matter as much
 * as the accepted ones. The UTF-8 cases sit on the edges of each length and of the surrogates,
 * where a wrong comparison would show.
 */
#include "base/Text.h"

#include <gtest/gtest.h>

namespace korvo {
namespace {

using namespace std::string_view_literals;

TEST(Text, WritesAndReadsEveryPublishedEncoding)
{
    struct Case {
        std::string_view plain, hex, base64, base64Url;
    };
    // The examples of RFC 4648, and bytes that use the two digits in which the alphabets differ.
    for (const Case& each : {Case{"", "", "", ""}, Case{"f", "66", "Zg==", "Zg"}, Case{"fo", "666f", "Zm8=", "Zm8"},
                             Case{"foo", "666f6f", "Zm9v", "Zm9v"}, Case{"foob", "666f6f62", "Zm9vYg==", "Zm9vYg"},
                             Case{"\xfb\xff\xfe", "fbfffe", "+//+", "-__-"}}) {
        const Bytes plain = asBytes(each.plain);
        EXPECT_EQ(hexText(plain), each.hex);
        EXPECT_EQ(base64Text(plain), each.base64);
        EXPECT_EQ(base64UrlText(plain), each.base64Url);
        // Calling value() on a refusal throws, so a reader that rejects a good text fails the test
        // here.
        EXPECT_EQ(asText(readHex(each.hex).value()), each.plain);
        EXPECT_EQ(asText(readBase64(each.base64).value()), each.plain);
        EXPECT_EQ(asText(readBase64Url(each.base64Url).value()), each.plain);
    }
}

TEST(Text, RefusesEveryOtherForm)
{
    // Odd lengths, signs, a prefix and a capital digit: forms that common number parsers would let
    // through.
    for (const auto text : {"6", "6G", "0x66", "6F", " 66", "+f", "-0"})
        EXPECT_EQ(readHex(text).error(), Error::InvalidEncoding) << text;
    // Missing, surplus or misplaced padding, spare bits that aren't zero, the other alphabet.
    for (const auto text : {"Zg", "Zg=", "Zg===", "=", "====", "Z===", "Zg==Zg==", "Zh==", "Zm9=", "-__-", "Zg==\n"})
        EXPECT_EQ(readBase64(text).error(), Error::InvalidEncoding) << text;
    // A lone last digit, spare bits that aren't zero, padding, and the other alphabet's digits.
    for (const auto text : {"Z", "Zh", "Zm9", "Zg==", "+//+", "Zm9vY"})
        EXPECT_EQ(readBase64Url(text).error(), Error::InvalidEncoding) << text;

    // The fixed-size readers want an exact fit: "Zm8" is two bytes, "Zm9v" three and "Zg" one, so
    // only the first is taken.
    std::array<Byte, 2> two;
    EXPECT_TRUE(readBase64Url("Zm8", two).has_value());
    EXPECT_EQ(readBase64Url("Zm9v", two).error(), Error::InvalidEncoding);
    EXPECT_EQ(readBase64Url("Zg", two).error(), Error::InvalidEncoding);
    EXPECT_EQ(readHex("666f6f", two).error(), Error::InvalidEncoding);
}

TEST(Text, KnowsValidUtf8)
{
    struct Case {
        std::string_view text;
        char32_t value;
    };
    // The first and last values of the lengths, and the neighbours of the surrogate range. The NUL
    // needs its sv suffix, or the text would end before it.
    for (const Case& each : {Case{"\0"sv, 0}, Case{"\x7f", 0x7f}, Case{"\xc2\x80", 0x80}, Case{"\xdf\xbf", 0x7ff},
                             Case{"\xe0\xa0\x80", 0x800}, Case{"\xed\x9f\xbf", 0xd7ff}, Case{"\xee\x80\x80", 0xe000},
                             Case{"\xef\xbf\xbf", 0xffff}, Case{"\xf0\x90\x80\x80", 0x10000},
                             Case{"\xf4\x8f\xbf\xbf", 0x10ffff}}) {
        EXPECT_TRUE(isUtf8(each.text));
        EXPECT_EQ(firstCodePoint(each.text).value, each.value);
        EXPECT_EQ(firstCodePoint(each.text).length, each.text.size());
        char written[4];
        // Writing the value again must give the same bytes, which ties writeUtf8 to
        // firstCodePoint.
        EXPECT_EQ(std::string_view(written, writeUtf8(each.value, written)), each.text);
    }
    // In turn: a stray continuation, overlong forms, a surrogate, values above the last code
    // point, a byte that is no lead, texts cut short, and a wrong byte where a continuation
    // belongs.
    for (const auto text : {"\x80", "\xc0\x80", "\xc1\xbf", "\xe0\x9f\xbf", "\xed\xa0\x80", "\xf0\x8f\xbf\xbf",
                            "\xf4\x90\x80\x80", "\xf5\x80\x80\x80", "\xff", "\xc3", "\xe2\x82", "\xc3(", "\xe2\x82("}) {
        EXPECT_FALSE(isUtf8(text));
        EXPECT_EQ(firstCodePoint(text).length, 0);
        // Behind enough ASCII for the fast way, too.
        EXPECT_FALSE(isUtf8("0123456789" + std::string(text)));
    }
    EXPECT_TRUE(isUtf8("0123456789abcdef Grüße € 😀 and on, with more than a word of it"));
}

TEST(Text, CutsNoCharacter)
{
    constexpr auto text = "a€😀"sv; // 1, 3 and 4 bytes
    // Indexed by the limit: limits 4 to 7 all give 4, because the last character needs bytes 4 to
    // 7 whole.
    constexpr std::array<std::size_t, 10> lengths = {0, 1, 1, 1, 4, 4, 4, 4, 8, 8};
    for (std::size_t limit = 0; limit < lengths.size(); ++limit)
        EXPECT_EQ(utf8Prefix(text, limit).size(), lengths[limit]) << limit;
    // With no lead within reach the cut stays at the limit instead of sliding to the front.
    EXPECT_EQ(utf8Prefix("\x80\x80\x80\x80\x80\x80\x80\x80", 6).size(), 6u);
}

TEST(Text, KnowsSafeNames)
{
    for (const auto& name : {std::string("a"), std::string("Ab9_-"), std::string(64, 'x')})
        EXPECT_TRUE(isSafeName(name)) << name;
    // The explicit length 3 keeps the NUL inside the last name; without it the name would be just
    // "a", which is accepted.
    for (const auto& name : {std::string(), std::string(65, 'x'), std::string("a.b"), std::string("a b"),
                             std::string("ä"), std::string("a/b"), std::string("a\0b", 3)})
        EXPECT_FALSE(isSafeName(name)) << name;
}

} // namespace
} // namespace korvo
