/*
 * Tests the readers of JSON members on small texts, with the exact error for each kind of wrong
 * input. The fixture keeps an arena for as long as a test runs, so parsed values and the views
 * into them can be used throughout it.
 */
#include "core/MemberReaders.h"

#include <gmock/gmock.h>

namespace korvo::core {
namespace {

constexpr std::string_view host = "000102030405060708090a0b0c0d0e0f";

struct MemberReaders : testing::Test {
    // Copies the text into the arena first: it may be a temporary, as in TakeTargets, while the
    // strings read later are views into it.
    json::Value parsed(std::string_view text) { return json::parse(*arena.copy(text), arena).value(); }

    Arena arena;
};

TEST_F(MemberReaders, TakeIdentifiersInTheirOneForm)
{
    const auto id = parseIdentifierHex(host).value();
    // Byte 10 comes from the characters at 20 and 21, which are "0a".
    EXPECT_EQ(id.value[10], 0x0a);
    EXPECT_EQ(id.text(), host);
    // The first two have the right length but a capital letter or a blank in them; the next two
    // are a digit short and a digit too long.
    for (const std::string_view bad : {"000102030405060708090A0b0c0d0e0f", "00010203040506070809 a0b0c0d0e0f",
                                       "000102030405060708090a0b0c0d0e0", "000102030405060708090a0b0c0d0e0f0", ""})
        EXPECT_EQ(parseIdentifierHex(bad).error(), Error::InvalidIdentity) << bad;
}

TEST_F(MemberReaders, TakeTargets)
{
    const auto read = [&](std::string_view session, std::string_view rest) {
        // `session` brings its own quotes or none, so that a test can also pass a bare number.
        // Doubled braces stand for single ones in the format.
        return readTargetMember(parsed(fmt::format(R"({{"host":"{}","session":{}{}}})", host, session, rest)));
    };
    const std::string quoted = fmt::format("\"{}\"", host);
    // The member `more` shows that unknown ones are passed over.
    const std::string incarnation = ",\"more\":1,\"incarnation\":" + quoted;
    EXPECT_EQ(read(quoted, incarnation).value().incarnation.text(), host);
    EXPECT_EQ(read(quoted, "").error(), Error::MissingProviderField);
    // A bare 7 is of the wrong kind. In quotes it is a string, and fails only as an identifier.
    EXPECT_EQ(read("7", incarnation).error(), Error::InvalidProviderField);
    EXPECT_EQ(read("\"7\"", incarnation).error(), Error::InvalidIdentity);
    EXPECT_EQ(readTargetMember(parsed("[]")).error(), Error::InvalidProviderMessage);
}

TEST_F(MemberReaders, TellAbsentFromWrong)
{
    // The large number is 2 to the power of 64, too much for 64 bits. 1.0 is refused as an integer
    // like 1.5, although its value is whole.
    const json::Value object = parsed(
        R"({"null":null,"text":"abc","true":true,"seven":7,"half":1.5,"one":1.0,"large":18446744073709551616})");
    EXPECT_EQ(readOptionalStringMember(object, "text").value(), "abc");
    EXPECT_EQ(readOptionalStringMember(object, "null").value(), std::nullopt);
    EXPECT_EQ(readOptionalStringMember(object, "none").value(), std::nullopt);
    EXPECT_EQ(readOptionalStringMember(parsed("3"), "text").value(), std::nullopt);
    EXPECT_EQ(readOptionalStringMember(object, "true").error(), Error::InvalidProviderField);

    EXPECT_EQ(readOptionalIntegerMember(object, "seven").value(), 7);
    EXPECT_EQ(readOptionalIntegerMember(object, "null").value(), std::nullopt);
    for (const std::string_view name : {"text", "half", "one", "large"})
        EXPECT_EQ(readOptionalIntegerMember(object, name).error(), Error::InvalidProviderField) << name;

    EXPECT_EQ(readOptionalBool(object, "true").value(), true);
    EXPECT_EQ(readOptionalBool(object, "none").value(), false);
    // Here null is an error, unlike for the optional strings and integers above.
    EXPECT_EQ(readOptionalBool(object, "null").error(), Error::InvalidRepoResponse);
    EXPECT_EQ(readOptionalBool(object, "text").error(), Error::InvalidRepoResponse);
}

} // namespace
} // namespace korvo::core
