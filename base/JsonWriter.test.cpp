/*
 * Sends one sample through a string, an arena and a fixed buffer and expects the same text from
 * each, then tests limits, escapes, large integers and indentation. Errors are looked for at
 * `finish` or in the result of `toText`, as the calls before only chain.
 */
#include "base/JsonRecord.h"

#include <gtest/gtest.h>

#include <limits>

namespace korvo::json {
namespace {

// Leaves `finish` to the caller. The sample has an empty optional, a byte that must come out as a
// number and not as a character, and an empty object inside an array.
void writeSample(Writer& writer)
{
    writer.beginObject().member("ok", true).member("none", std::optional<int>());
    writer.key("sizes").beginArray().value(1).value(std::uint8_t{2}).value(-0.5).beginObject().endObject().endArray();
    writer.member("text", "a\tb").endObject();
}

TEST(JsonWriter, WritesTheSameIntoEverySink)
{
    constexpr std::string_view expected = R"({"ok":true,"none":null,"sizes":[1,2,-0.5,{}],"text":"a\tb"})";
    std::string text = "before ";
    Writer intoText(text);
    writeSample(intoText);
    // The result covers only this writer's part, while the string keeps what stood before it.
    EXPECT_EQ(intoText.finish(), expected);
    EXPECT_EQ(text, "before " + std::string(expected));

    Arena arena;
    Writer intoArena(arena);
    writeSample(intoArena);
    EXPECT_EQ(intoArena.finish(), expected);

    // Exactly as long as the text, so a single byte of spare room or a terminator would make this
    // fail.
    std::array<Byte, expected.size()> buffer;
    Writer intoBuffer(buffer);
    writeSample(intoBuffer);
    EXPECT_EQ(intoBuffer.finish(), expected);
}

TEST(JsonWriter, StopsAtItsLimit)
{
    // Four characters and two quotes fill it; with five, the closing quote no longer fits.
    std::array<Byte, 6> buffer;
    Writer fits(buffer);
    EXPECT_EQ(fits.value("1234").finish(), "\"1234\"");
    Writer full(buffer);
    EXPECT_EQ(full.value("12345").finish().error(), Error::ResponseTooLarge);

    std::string text = "before";
    {
        // The numbers from 0 to 999 need 3891 bytes with commas and brackets, so the limit strikes
        // after the string has grown several times. The block ends the writer's life before the
        // string is looked at, as its destructor restores it.
        Writer writer(text, {.limit = 2000, .tooLarge = Error::InputLimit});
        writer.beginArray();
        for (int i = 0; i < 1000; ++i)
            writer.value(i);
        EXPECT_EQ(writer.endArray().finish().error(), Error::InputLimit);
    }
    EXPECT_EQ(text, "before") << "what failed leaves nothing behind";

    std::array<Byte, 100> memory;
    Arena arena(memory);
    // Three bytes would do for the text, but the first request is for 512, more than this arena
    // has.
    EXPECT_EQ(Writer(arena).value("x").finish().error(), Error::OutOfMemory);
}

TEST(JsonWriter, EscapesNoMoreThanNeeded)
{
    std::string all;
    for (char character = 0; character < 0x20; ++character)
        all += character;
    // The slash, 0x7f and the umlaut need no escape and must come through unchanged.
    EXPECT_EQ(toText(all + "\"\\/\x7fä"),
              R"("\u0000\u0001\u0002\u0003\u0004\u0005\u0006\u0007\b\t\n\u000b\f\r\u000e\u000f)"
              R"(\u0010\u0011\u0012\u0013\u0014\u0015\u0016\u0017\u0018\u0019\u001a\u001b\u001c\u001d\u001e\u001f)"
              "\\\"\\\\/\x7fä\"");
    EXPECT_EQ(toText(std::string_view("a\xff")), "[97,255]");
}

TEST(JsonWriter, LargeIntegersAreQuotedWhenAsked)
{
    const WriteOptions quote{.quoteLargeIntegers = true};
    EXPECT_EQ(toText(std::uint64_t{9007199254740991}, quote), "9007199254740991");
    EXPECT_EQ(toText(std::uint64_t{9007199254740992}, quote), "\"9007199254740992\"");
    // The sign goes inside the quotes, and the magnitude 2^63 is beyond what a signed integer
    // holds.
    EXPECT_EQ(toText(std::numeric_limits<std::int64_t>::min(), quote), "\"-9223372036854775808\"");
    EXPECT_EQ(toText(std::numeric_limits<std::uint64_t>::max()), "18446744073709551615");
    EXPECT_EQ(toText(std::numeric_limits<double>::infinity()).error(), Error::InvalidNumber);
}

TEST(JsonWriter, CanLayOutForPeople)
{
    Arena arena;
    const Value tree = *parse(R"({"a":[1,{"b":[]}],"c":{}})", arena);
    // Empty brackets stay on one line, and the blanks around the colon come from the option alone.
    EXPECT_EQ(toText(tree, {.indentation = 2, .colon = " : "}), R"({
  "a" : [
    1,
    {
      "b" : []
    }
  ],
  "c" : {}
})");
}

} // namespace
} // namespace korvo::json
