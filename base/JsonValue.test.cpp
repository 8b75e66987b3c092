/*
 * Checks which JSON texts are read and what the resulting trees look like. `json::parse` takes any
 * kind of value within limits that the caller may set, while `readJsonObject` wants an object of
 * at most 1048576 bytes and 32 levels. Tables pair texts with the error or kind to expect, and
 * further tests walk through one tree, repeat a name among many, or let the arena run full.
 */
#include "base/JsonValue.h"

#include <gtest/gtest.h>

namespace korvo {
namespace {

using json::Kind;

std::string repeated(std::string_view text, std::size_t times)
{
    std::string all;
    for (std::size_t i = 0; i < times; ++i)
        all += text;
    return all;
}

// Success becomes a default `Error`, so that an unexpected success shows up as a failed comparison
// instead of a result being asked for an error it doesn't have.
Error refusal(const auto& result)
{
    return result ? Error{} : result.error();
}

TEST(JsonValue, DocumentsFromOutsideAreBoundedAndObjects)
{
    // The object is a level too: 31 arrays make the 32 levels that are still accepted, 32 arrays
    // are one too many.
    const auto nested = [](std::size_t arrays) {
        return R"({"a":)" + std::string(arrays, '[') + std::string(arrays, ']') + "}";
    };
    // Braces, quotes, name and colon take eight bytes, so the whole text has exactly `length`,
    // which must be at least 8.
    const auto ofLength = [](std::size_t length) { return R"({"a":")" + std::string(length - 8, 'x') + R"("})"; };
    const struct {
        std::string text;
        std::optional<Error> refused;
    } cases[] = {
        {"", Error::ProviderLineLimit},
        {ofLength(1048576), {}},
        {ofLength(1048577), Error::ProviderLineLimit},
        {"{\"a\":\"\xc0\xaf\"}", Error::InvalidUtf8},
        {"{\"a\":\"\xed\xa0\x80\"}", Error::InvalidUtf8},
        {"{\"a\":\"\xf4\x90\x80\x80\"}", Error::InvalidUtf8},
        {nested(31), {}},
        {nested(32), Error::NestingLimit},
        {std::string(1048576, '['), Error::NestingLimit},
        {R"({"a":"\"[[[[[[[[[[[[[[[[[[[[[[[[[[[[[[[[[[[[[[["})", {}},
        {R"({"a":"]]}\\"})", {}},
        {"] {}", Error::InvalidRequest},
        {"{}}", Error::InvalidRequest},
        {"[]", Error::InvalidProviderMessage},
        {R"("text")", Error::InvalidProviderMessage},
        {R"({"a":1,"b":2,"a":3})", Error::DuplicateField},
        {R"({"a":1,"\u0061":2})", Error::DuplicateField},
        {R"({"a":[{"b":{"c":1,"c":1}}]})", Error::DuplicateField},
        {"{} {}", Error::SyntaxError},
        {"{", Error::UnexpectedEndOfInput},
    };
    for (const auto& [text, refused] : cases) {
        // New for each row, so that `used` below speaks of this text alone.
        Arena arena;
        const auto read = readJsonObject(text, arena);
        SCOPED_TRACE(text.substr(0, 60));
        // Has to stop on a mismatch, as only a refused text has the error that is read below.
        ASSERT_EQ(read.has_value(), !refused);
        if (refused) {
            EXPECT_EQ(errorName(read.error()), errorName(*refused));
            // Nesting must be judged before anything is stored: even a megabyte of open brackets
            // takes nothing from the arena.
            EXPECT_TRUE(*refused != Error::NestingLimit || arena.used() == 0);
        }
    }
}

TEST(JsonValue, OnlyWellFormedTextIsRead)
{
    // Any value may stand at the top here, not just an object. A bare 0x7f is fine, as JSON
    // demands escapes only for control characters below 0x20.
    for (const std::string_view text : {
             "1", " [ ] ", "{ }", "-0.0e-0", "[1,2]", R"({"a":1,"b":[{}]})", "\t\r\n null ", R"("\ud83d\ude00")",
             R"("")", R"("/\/")", "\"\x7f\"", "0", "[0.5,1E+2]",
         }) {
        Arena arena;
        EXPECT_TRUE(json::parse(text, arena)) << text;
    }
    for (const std::string_view text : {
             " ", "[1,]", "[,1]", "[1 2]", "[", "[1", "{\"a\"}", "{\"a\":}", "{\"a\":1,}", "{,}", "{a:1}", "{1:1}",
             "nul", "nulll", "True", "01", "-", "+1", ".5", "1.", "1e", "1e+", "0x1", "NaN", "'a'", "\"a", "\"\\\"",
             "\"\\x\"",
             "\"\\u12\"", "\"\\u12g4\"", "\"\\u+123\"", "\"\t\"", "\"\n\"", "// 1\n1", "\xef\xbb\xbf{}", "1\f", "[1}",
             R"("\ud800")", R"("\udc00")", R"("\ud800\ud800")", R"("\ud800x")", R"("\udc00\ud800")", "\"\xff\"",
         }) {
        Arena arena;
        EXPECT_FALSE(json::parse(text, arena)) << text;
    }
    Arena arena;
    // The length is spelled out because a view made from the pointer alone would end at the zero
    // byte, and the text would be refused for its missing quote instead.
    EXPECT_FALSE(json::parse(std::string_view("\"a\0b\"", 5), arena));
}

TEST(JsonValue, NumbersKeepTheirKind)
{
    // Whole numbers of 64 signed bits are Integer. A fraction, an exponent or a negative zero,
    // whose sign an integer would lose, makes a Real. Whole numbers beyond that range and numbers
    // too large for a double stay NumberText. Too small is no such case: 1e-400 is a Real of 0.
    const struct {
        std::string_view text;
        Kind kind;
    } cases[] = {
        {"0", Kind::Integer},
        {"9223372036854775807", Kind::Integer},
        {"-9223372036854775808", Kind::Integer},
        {"-0", Kind::Real},
        {"1.0", Kind::Real},
        {"1e3", Kind::Real},
        {"1e-400", Kind::Real},
        {"0.00000000000000000001e-310", Kind::Real},
        {"0e99999999999", Kind::Real},
        {"9223372036854775808", Kind::NumberText},
        {"-9223372036854775809", Kind::NumberText},
        {"1e400", Kind::NumberText},
        {"-1e99999999999", Kind::NumberText},
    };
    for (const auto& [text, kind] : cases) {
        Arena arena;
        const auto value = json::parse(text, arena);
        ASSERT_TRUE(value) << text;
        EXPECT_EQ(value->kind(), kind) << text;
        EXPECT_EQ(value->raw(), text);
    }
    Arena arena;
    // NumberText can still yield a value: 2^64 - 1 fits an unsigned integer, 2^64 doesn't, but as
    // a power of two it is exact as a double.
    EXPECT_EQ(json::parse("18446744073709551615", arena)->unsignedInteger(), 18446744073709551615u);
    EXPECT_EQ(json::parse("18446744073709551616", arena)->unsignedInteger(), std::nullopt);
    EXPECT_EQ(json::parse("-1", arena)->unsignedInteger(), std::nullopt);
    EXPECT_EQ(json::parse("1e400", arena)->unsignedInteger(), std::nullopt);
    EXPECT_EQ(json::parse("1e-400", arena)->real(), 0.0);
    EXPECT_EQ(json::parse("18446744073709551616", arena)->real(), 18446744073709551616.0);
}

TEST(JsonValue, TreesKeepOrderTextsAndSpelling)
{
    const std::string text = R"({"z": {"deep" : [1, {"x":"\u00e4\n\ud83d\ude00"}, []]},"a":"plain","":null,"b":true})";
    Arena arena;
    const auto root = readJsonObject(text, arena);
    ASSERT_TRUE(root);
    std::string order;
    for (const json::Member& member : root->members())
        order += std::string(member.name) + ",";
    EXPECT_EQ(order, "z,a,,b,");
    // `raw` keeps the input's blanks and escapes, whereas `string` below gives the decoded text.
    EXPECT_EQ(root->find("z")->raw(), R"({"deep" : [1, {"x":"\u00e4\n\ud83d\ude00"}, []]})");
    const auto deep = root->find("z")->find("deep")->elements();
    ASSERT_EQ(deep.size(), 3u);
    EXPECT_EQ(deep[0].integer(), 1);
    EXPECT_EQ(deep[1].find("x")->string(), "ä\n😀");
    EXPECT_TRUE(deep[2].isArray());
    EXPECT_EQ(root->find("b")->boolean(), true);
    // A string without escapes points into the input, which therefore has to outlive the tree.
    EXPECT_EQ(root->find("a")->string()->data(), text.data() + text.find("plain")) << "no copy without need";

    // An empty name is a valid one, and a member that is null still counts as present. `A` is
    // missing because case matters, and `deep[0]` is a number, which has no members to ask for.
    EXPECT_TRUE(requiredMember(*root, "")->isNull());
    EXPECT_EQ(refusal(requiredMember(*root, "A")), Error::MissingProviderField);
    EXPECT_EQ(refusal(requiredMember(deep[0], "a")), Error::InvalidProviderMessage);
    EXPECT_EQ(requiredStringMember(*root, "a"), "plain");
    EXPECT_EQ(refusal(requiredStringMember(*root, "")), Error::InvalidProviderField);
}

TEST(JsonValue, LargeObjectsKeepTheirOrderAndStillFindRepeatedNames)
{
    std::string text;
    // Counting down makes any sorting of the names, as numbers or as texts, visible in the order
    // of the members.
    for (int i = 1000; i > 0; --i)
        text += "\"" + std::to_string(i) + "\":" + std::to_string(i) + ",";
    Arena arena;
    const auto object = json::parse("{" + text + "\"0\":0}", arena);
    ASSERT_TRUE(object);
    std::int64_t expected = 1000;
    for (const json::Member& member : object->members())
        EXPECT_EQ(member.value.integer(), expected--);
    // The repeated name stands last, with 499 others between it and the first 500.
    EXPECT_EQ(refusal(json::parse("{" + text + "\"500\":0}", arena)), Error::DuplicateField);
}

TEST(JsonValue, AFullArenaIsNamedWhereverItFillsUp)
{
    const std::string text = R"({"a":["\n",{"\t":[1,2,3]},"\u0041"],"b":{"c":{}}})";
    std::vector<Byte> memory(4096);
    std::size_t size = 0;
    // One byte more per attempt, so that memory runs out at one allocation after the other and
    // each of them has to report it.
    for (;; ++size) {
        ASSERT_LT(size, memory.size());
        Arena arena(MutableBytes(memory).first(size));
        const auto root = json::parse(text, arena);
        if (root)
            break;
        ASSERT_EQ(errorName(root.error()), "OutOfMemory");
    }
    // Ten values lie below the root. Success with less room would mean that the loop hardly tested
    // the arena.
    EXPECT_GT(size, 10 * sizeof(json::Value));
}

TEST(JsonValue, LimitsAreTheCallers)
{
    Arena arena;
    EXPECT_EQ(refusal(json::parse("[1]", arena, {.bytes = 2})), Error::ValueTooLong);
    EXPECT_EQ(refusal(json::parse("[[1]]", arena, {.nesting = 1})), Error::NestingLimit);
    EXPECT_TRUE(json::parse(R"(["\u0041bc"])", arena, {.value = 3}));
    EXPECT_EQ(refusal(json::parse(R"(["abcd"])", arena, {.value = 3})), Error::ValueTooLong);
    const std::string deep = repeated("[", 100000) + repeated("]", 100000);
    // Lifting the limit doesn't allow any depth: 100000 levels are still refused.
    EXPECT_EQ(refusal(json::parse(deep, arena, {.nesting = json::unlimited})), Error::NestingLimit);
}

} // namespace
} // namespace korvo
