/*
 * Tests reading and writing JSON through member tables, from small records up to one that holds
 * many kinds of member. The types at the top carry tables found beside them, and most of the tests
 * read a text into such a type and compare the values, the error or the text written back.
 * Rotation serves for faults and reading options, with its texts built by rotationWith; Everything
 * serves for round trips and for running out of memory. The last tests cover a type with its own
 * reader and writer, and walking a table directly.
 */
#include "base/JsonRecord.h"

#include "base/Identifier.h"

#include <gtest/gtest.h>

namespace korvo {
namespace {

// Numbered from 0, so KeyPending is what "-0" would give if it were taken as a number, Claimed is
// 1, and 3 lies outside the table.
enum class Phase : std::uint8_t { KeyPending, Claimed, Abandoned };
constexpr auto names(Enumeration<Phase>)
{
    return enumeration<Phase>(
        {{"key_pending", Phase::KeyPending}, {"claimed", Phase::Claimed}, {"abandoned", Phase::Abandoned}});
}

// Starts at 1, which leaves 0 as a number that fits the underlying type but has no entry: "kind":0
// has to be refused.
enum class AnchorKind : std::uint8_t { Legacy = 1, Generation = 2 };
constexpr auto names(Enumeration<AnchorKind>)
{
    return enumeration<AnchorKind>({{"legacy", AnchorKind::Legacy}, {"generation", AnchorKind::Generation}});
}

struct Anchor {
    AnchorKind kind;
    std::uint32_t serial;
};
constexpr auto members(Record<Anchor>)
{
    return record(required("kind", &Anchor::kind), required("serial", &Anchor::serial));
}

struct Rotation {
    std::uint8_t version = 1;
    std::string_view directory;
    std::uint64_t inode = 0;
    Anchor previous;
    Phase phase = Phase::KeyPending;
    std::optional<std::string_view> fence;
};
// The order here is the order of writing, and it decides which missing member is named first. The
// limit of 8 bytes is there to be exceeded by "/much/too/long", which has 14.
constexpr auto members(Record<Rotation>)
{
    return record(optional("version", &Rotation::version), required("directory", &Rotation::directory, atMost(8)),
                  required("inode", &Rotation::inode), required("previous", &Rotation::previous),
                  optional("phase", &Rotation::phase), optional("fence", &Rotation::fence));
}

// Has the required members and none of the optional ones, and no braces, so that others can be put
// behind it.
constexpr std::string_view smallest = R"("directory":"/d","inode":7,"previous":{"kind":"legacy","serial":3})";

// The smallest rotation, followed by more members.
std::string rotationWith(std::string_view more)
{
    return "{" + std::string(smallest) + (more.empty() ? "" : ",") + std::string(more) + "}";
}

TEST(JsonRecord, AbsentMembersKeepTheirDefaults)
{
    Arena arena;
    // Kept in a variable because the directory read from it is a view into this text.
    const std::string text = rotationWith("");
    const auto rotation = json::read<Rotation>(text, arena);
    ASSERT_TRUE(rotation);
    EXPECT_EQ(rotation->version, 1);
    EXPECT_EQ(rotation->directory, "/d");
    EXPECT_EQ(rotation->inode, 7u);
    EXPECT_EQ(rotation->previous.kind, AnchorKind::Legacy);
    EXPECT_EQ(rotation->previous.serial, 3u);
    EXPECT_EQ(rotation->phase, Phase::KeyPending);
    EXPECT_FALSE(rotation->fence);
    EXPECT_EQ(arena.used(), 0u) << "reading a record without escapes or lists takes no memory";
    // Defaults are written out like values that were read, while the empty fence is left out
    // altogether.
    EXPECT_EQ(json::toText(*rotation),
              R"({"version":1,"directory":"/d","inode":7,"previous":{"kind":"legacy","serial":3},)"
              R"("phase":"key_pending"})");
}

// The defaults differ from the 4 and 6 that Chapter gives its pages, so a test can tell which of
// the two filled a member.
struct Span {
    int first = 1;
    int last = 1;
};
constexpr auto members(Record<Span>)
{
    return record(optional("first", &Span::first), optional("last", &Span::last));
}

struct Chapter {
    Span pages{4, 6};
};
constexpr auto members(Record<Chapter>)
{
    return record(optional("pages", &Chapter::pages));
}

TEST(JsonRecord, ANestedRecordIsNotFilledUpFromItsOwnersDefault)
{
    Arena arena;
    EXPECT_EQ(json::read<Chapter>("{}", arena)->pages.last, 6);
    // The object replaces the owner's default as a whole: last comes from Span, which says 1, not
    // from Chapter, which says 6.
    EXPECT_EQ(json::read<Chapter>(R"({"pages":{"first":5}})", arena)->pages.last, 1);
}

TEST(JsonRecord, EveryFaultHasItsNameAndPlace)
{
    const struct {
        std::string text;
        std::string_view error;
        std::string_view member;
    } cases[] = {
        {"[]", "UnexpectedToken", ""},
        {"null", "UnexpectedToken", ""},
        {"", "UnexpectedEndOfInput", ""},
        {"{\"inode\":7", "UnexpectedEndOfInput", ""},
        {"{\"inode\":", "UnexpectedEndOfInput", "inode"},
        {"{7:7}", "UnexpectedToken", ""},
        {"{}", "MissingField", "directory"},
        {rotationWith("") + "{}", "SyntaxError", ""},
        {rotationWith(R"("Phase":0)"), "UnknownField", "Phase"},
        {rotationWith(R"("inode":null)"), "DuplicateField", "inode"},
        {rotationWith(R"("\u0069node":null)"), "DuplicateField", "inode"},
        {rotationWith(R"("version":null)"), "UnexpectedToken", "version"},
        {rotationWith(R"("version":"1")"), "UnexpectedToken", "version"},
        {rotationWith(R"("version":256)"), "Overflow", "version"},
        {rotationWith(R"("version":-1)"), "Overflow", "version"},
        {rotationWith(R"("version":1e400)"), "Overflow", "version"},
        {rotationWith(R"("version":2.5)"), "InvalidNumber", "version"},
        {rotationWith(R"("phase":"Claimed")"), "InvalidEnumTag", "phase"},
        {rotationWith(R"("phase":3)"), "InvalidEnumTag", "phase"},
        {rotationWith(R"("phase":-0)"), "InvalidEnumTag", "phase"},
        {rotationWith(R"("phase":1.0)"), "InvalidEnumTag", "phase"},
        {rotationWith(R"("phase":"")"), "InvalidEnumTag", "phase"},
        {rotationWith(R"("phase":true)"), "UnexpectedToken", "phase"},
        {rotationWith(R"("fence":[104,105])"), "UnexpectedToken", "fence"},
        {R"({"directory":"/much/too/long"})", "ValueTooLong", "directory"},
        {R"({"previous":null})", "UnexpectedToken", "previous"},
        {R"({"previous":{"kind":"legacy"}})", "MissingField", "serial"},
        {R"({"previous":{"kind":0}})", "InvalidEnumTag", "kind"},
        {R"({"previous":{"serial":4294967296}})", "Overflow", "serial"},
        {R"({"inode":18446744073709551616})", "Overflow", "inode"},
        {R"({"inode":18446744073709551615.0})", "Overflow", "inode"},
    };
    for (const auto& [text, error, member] : cases) {
        SCOPED_TRACE(text);
        Arena arena;
        json::Fault fault;
        const auto rotation = json::read<Rotation>(text, arena, {.fault = &fault});
        ASSERT_FALSE(rotation);
        EXPECT_EQ(errorName(rotation.error()), error);
        // Views are compared by content, so one without data equals the empty text in the table.
        EXPECT_EQ(fault.member, member);
    }
}

TEST(JsonRecord, NumbersAndEnumerationsHaveSeveralSpellings)
{
    Arena arena;
    // The name, the number and the number in quotes all lead to the same entry.
    for (const std::string_view phase : {R"("claimed")", "1", R"("1")"}) {
        const std::string text = rotationWith(R"("phase":)" + std::string(phase));
        EXPECT_EQ(json::read<Rotation>(text, arena)->phase, Phase::Claimed) << phase;
    }
    // Without EnumerationNumbers a bare 1 is the wrong kind of value, while "1" is a string like
    // others and merely no known name.
    const json::ReadOptions namesOnly{.accept = Accept::Nothing};
    EXPECT_EQ(json::read<Phase>("1", arena, namesOnly).error(), Error::UnexpectedToken);
    EXPECT_EQ(json::read<Phase>(R"("1")", arena, namesOnly).error(), Error::InvalidEnumTag);

    // A point or an exponent doesn't matter as long as the value is whole: 0.255e3 is 255, the
    // most that fits here.
    EXPECT_EQ(json::read<std::uint8_t>("2.0", arena), 2);
    EXPECT_EQ(json::read<std::uint8_t>("-0", arena), 0);
    EXPECT_EQ(json::read<std::uint8_t>("0.255e3", arena), 255);
    EXPECT_EQ(json::read<std::uint64_t>("18446744073709551615", arena), 18446744073709551615u);
    // The magnitude 2^63 is allowed behind a minus sign only; one more overflows.
    EXPECT_EQ(json::read<std::int64_t>("-9223372036854775808", arena), std::numeric_limits<std::int64_t>::min());
    EXPECT_EQ(json::read<std::int64_t>("-9223372036854775809", arena).error(), Error::Overflow);
    // Exactly 2^63, so it passes the conversion from a double, whose bound is 2^64, and is refused
    // by the signed range.
    EXPECT_EQ(json::read<std::int64_t>("9223372036854775808.0", arena).error(), Error::Overflow);
    EXPECT_EQ(json::read<std::int8_t>("-129", arena).error(), Error::Overflow);
    EXPECT_EQ(json::read<double>("-12", arena), -12.0);
    // Too large for 64 bits, but a double is read without the step through an integer.
    EXPECT_EQ(json::read<double>("100000000000000000000", arena), 1e20);
    EXPECT_EQ(json::read<double>("1e999", arena).error(), Error::Overflow);
}

TEST(JsonRecord, NumbersMayComeAsTextWhereAccepted)
{
    // A case has either a value or an error. "0x10" fails among the plain digits, whereas "ten"
    // has an e and is therefore tried as a real number; both end as InvalidCharacter. "1.2e2" is
    // 120 and whole, "80.5" isn't whole, and "70000" is beyond the 65535 of 16 bits. The bare 120
    // shows that ordinary numbers are still taken.
    const struct {
        std::string_view text;
        std::optional<std::uint16_t> value;
        Error error = {};
    } cases[] = {
        {R"("120")", 120},
        {R"("1_20")", 120},
        {R"("1.2e2")", 120},
        {R"("-0")", 0},
        {"120", 120},
        {R"("")", {}, Error::InvalidCharacter},
        {R"("_1")", {}, Error::InvalidCharacter},
        {R"("1_")", {}, Error::InvalidCharacter},
        {R"("1__2")", {}, Error::InvalidCharacter},
        {R"("+1")", {}, Error::InvalidCharacter},
        {R"("0x10")", {}, Error::InvalidCharacter},
        {R"("ten")", {}, Error::InvalidCharacter},
        {R"("1.2.3")", {}, Error::InvalidCharacter},
        {R"(" 1.0")", {}, Error::InvalidCharacter},
        {R"("80.5")", {}, Error::InvalidNumber},
        {R"("70000")", {}, Error::Overflow},
        {R"("-1")", {}, Error::Overflow},
        {"true", {}, Error::UnexpectedToken},
    };
    for (const auto& [text, value, error] : cases) {
        Arena arena;
        const auto number = json::read<std::uint16_t>(text, arena, {.accept = Accept::NumbersAsText});
        // A reading that succeeds against expectation is compared as Error{}, so the test fails
        // with a message instead of asking a result for an error it doesn't hold.
        if (value)
            EXPECT_EQ(number, *value) << text;
        else
            EXPECT_EQ(errorName(number ? Error{} : number.error()), errorName(error)) << text;
    }
}

TEST(JsonRecord, ReadersCanBeToldToTakeMore)
{
    Arena arena;
    // Each oddity needs one of the options below: the null NullAsAbsent, the member "new"
    // UnknownMembers, the list of numbers BytesAsText.
    const std::string text = rotationWith(R"("version":null,"new":{"x":[1,"\n"]},"fence":[104,105,255])");
    const auto rotation = json::read<Rotation>(
        text, arena, {.accept = Accept::UnknownMembers | Accept::NullAsAbsent | Accept::BytesAsText});
    ASSERT_TRUE(rotation);
    EXPECT_EQ(rotation->version, 1);
    // 104 and 105 are "hi"; 255 is a byte that no UTF-8 text contains, so the fence can't be
    // written back as a string and is expected as a list again.
    EXPECT_EQ(rotation->fence, "hi\xff");
    EXPECT_TRUE(json::toText(*rotation)->ends_with(R"("fence":[104,105,255]})")) << "as it came";

    const std::string later = rotationWith(R"("phase":"later")");
    // The unknown word is passed over and the phase keeps its default; without the option the same
    // text fails.
    EXPECT_EQ(json::read<Rotation>(later, arena, {.accept = Accept::UnknownWords})->phase, Rotation().phase);
    EXPECT_EQ(json::read<Rotation>(later, arena).error(), Error::InvalidEnumTag);

    // The same text is a SyntaxError among the faults above; somethingLeft changes what the second
    // object is called.
    const std::string twice = rotationWith("") + "{}";
    const json::ReadOptions named{.somethingLeft = Error::UnexpectedToken};
    EXPECT_EQ(json::read<Rotation>(twice, arena, named).error(), Error::UnexpectedToken);
}

TEST(JsonRecord, WhatWasReadBeforeAFaultIsLeft)
{
    Arena arena;
    Rotation rotation;
    // Members are stored in the order of the text, so directory is already in place when the
    // string given for inode ends the reading.
    EXPECT_FALSE(json::readInto(rotation, R"({"directory":"/d","inode":"x"})", arena));
    EXPECT_EQ(rotation.directory, "/d");
}

// One member of every kind.
struct Everything {
    bool flag = false;
    std::int16_t number = 0;
    std::uint64_t sequence = 0;
    double share = 0;
    std::string text;
    std::array<char, 4> tag{};
    std::array<Byte, 2> digest{};
    HostId host;
    // limit is required but may be null, whereas choice may be missing and is written as null even
    // then.
    std::optional<std::uint32_t> limit;
    std::optional<bool> choice;
    std::vector<std::string> names;
    // Takes its memory from the arena, strings included, unlike names above.
    std::pmr::vector<std::pmr::string> words;
    std::span<const Anchor> anchors;
    json::Raw payload;
    json::Value tree;
};
constexpr auto members(Record<Everything>)
{
    // quotedWhenLarge lets sequence be read from a string although the test passes no
    // NumbersAsText. names takes two entries at most, which the test of list limits exceeds.
    return record(required("flag", &Everything::flag), required("number", &Everything::number),
                  required("sequence", &Everything::sequence, quotedWhenLarge), required("share", &Everything::share),
                  required("text", &Everything::text), required("tag", &Everything::tag),
                  required("digest", &Everything::digest), required("host", &Everything::host),
                  required("limit", &Everything::limit), optional("choice", &Everything::choice, nullWhenAbsent),
                  optional("names", &Everything::names, atMost(2)), optional("words", &Everything::words),
                  optional("anchors", &Everything::anchors), optional("payload", &Everything::payload),
                  optional("tree", &Everything::tree));
}

constexpr std::string_view everything =
    R"({"flag":true,"number":-5,"sequence":"9007199254740992","share":0.25,"text":"a\"\\/\u0001\n\u001fä\u007f😀",)"
    R"("tag":"\u0000bcd","digest":"00ff","host":"000102030405060708090a0b0c0d0e0f","limit":null,"choice":null,)"
    R"("names":["x",""],"words":["longer than any small string is","y"],)"
    R"("anchors":[{"kind":"legacy","serial":1},{"kind":"generation","serial":2},{"kind":"legacy","serial":3},)"
    R"({"kind":"legacy","serial":4},{"kind":"legacy","serial":5}],)"
    R"("payload":{ "as" : [ "it\u0020is" ] },"tree":{"n":[1.0,-0,1e400,18446744073709551615,null,"\t"]}})";

TEST(JsonRecord, ARecordOfAllKindsComesBackUnchanged)
{
    Arena arena;
    const auto record = json::read<Everything>(everything, arena);
    ASSERT_TRUE(record) << errorName(record.error());
    std::string expected(everything);
    // The writer leaves this character unescaped, so six characters shrink to one byte.
    expected.replace(expected.find("\\u007f"), 6, "\x7f");
    EXPECT_EQ(json::toText(*record), expected);
    EXPECT_EQ(record->words.get_allocator().resource(), &arena);

    // The limit is inclusive: the exact size fits, one byte less doesn't.
    EXPECT_EQ(stringifyJsonLimited(arena, *record, {}, expected.size()), expected);
    EXPECT_EQ(stringifyJsonLimited(arena, *record, {}, expected.size() - 1).error(), Error::ResponseTooLarge);
}

TEST(JsonRecord, AFullArenaIsNamedWhereverItFillsUp)
{
    // The arena grows by one byte per round until the record fits, so that memory runs out at one
    // place after another. Whether a list, a string or a container hits the end, the error has to
    // be OutOfMemory.
    std::vector<Byte> memory(8192);
    std::size_t size = 0;
    for (;; ++size) {
        // Ends the test if even the whole buffer is too small, before first() is asked for more
        // than there is.
        ASSERT_LT(size, memory.size());
        Arena arena(MutableBytes(memory).first(size));
        const auto record = json::read<Everything>(everything, arena);
        if (record)
            break;
        ASSERT_EQ(errorName(record.error()), "OutOfMemory");
    }
    // Had the record fitted into an empty arena, the loop would have tested nothing.
    EXPECT_GT(size, 0u);
}

TEST(JsonRecord, FixedLengthsAndListLimitsHold)
{
    Arena arena;
    using Tag = std::array<char, 4>;
    const json::ReadOptions bytes{.accept = Accept::BytesAsText};
    EXPECT_EQ(json::read<Tag>(R"("abc")", arena).error(), Error::LengthMismatch);
    // The length rule holds for lists of bytes as well: five are too many for a tag of four, and
    // 256 below is no byte.
    EXPECT_EQ(json::read<Tag>("[1,2,3,4,5]", arena, bytes).error(), Error::LengthMismatch);
    EXPECT_EQ(json::read<Tag>("[97,98,99,100]", arena, bytes), (Tag{'a', 'b', 'c', 'd'}));
    EXPECT_EQ(json::read<Tag>("[97,98,99,256]", arena, bytes).error(), Error::Overflow);
    // The same digits in lower case are valid; the capitals make the difference, and the
    // identifier has an error of its own.
    EXPECT_EQ(json::read<HostId>(R"("000102030405060708090A0B0C0D0E0F")", arena).error(), Error::InvalidIdentifier);

    Everything record;
    EXPECT_EQ(json::readInto(record, R"({"names":["a","b","c"]})", arena).error(), Error::ValueTooLong);
}

// Either a number of seconds or the word "never": no table says that.
struct Lifetime {
    std::optional<std::uint32_t> seconds;
};
// peek takes nothing, so both branches still find the whole value. A string other than "never"
// gets the error that a wrong kind of value gets from string().
Outcome readJson(const json::Input& input, Lifetime& into)
{
    if (TRY(input.reader.peek()) == json::Token::Number)
        return readJson(input, into.seconds.emplace());
    return TRY(input.reader.string()) == "never" ? Outcome() : Error::UnexpectedToken;
}
void writeJson(json::Writer& writer, const Lifetime& lifetime)
{
    lifetime.seconds ? writer.value(*lifetime.seconds) : writer.value("never");
}

TEST(JsonRecord, TypesCanBringTheirOwnForm)
{
    Arena arena;
    // The null is taken by the optional and doesn't reach Lifetime's reader, while "never" gives a
    // Lifetime without seconds. Writing them back shows that the two stay distinct.
    const auto lifetimes = json::read<std::vector<std::optional<Lifetime>>>(R"([60,"never",null])", arena);
    ASSERT_TRUE(lifetimes);
    EXPECT_EQ(json::toText(*lifetimes), R"([60,"never",null])");
    EXPECT_EQ(json::read<Lifetime>(R"("ever")", arena).error(), Error::UnexpectedToken);
}

// The table can be walked by whoever makes something else from it.
TEST(JsonRecord, TablesCanBeWalked)
{
    std::string description;
    forEachMember<Rotation>([&](const auto& member) {
        using Type = typename std::decay_t<decltype(member)>::Type;
        // An exclamation mark stands for a required member.
        description += std::string(member.name) + (member.rules.required ? "!" : "");
        // Has to be decided at compile time, since the table of names is asked for by type and the
        // other members aren't enumerations.
        if constexpr (NamedEnumeration<Type>)
            for (const std::string_view name : enumerationTable<Type>().index.names)
                description += "|" + std::string(name);
        description += " ";
    });
    EXPECT_EQ(description, "version directory! inode! previous! phase|key_pending|claimed|abandoned fence ");
    EXPECT_EQ(nameOf(AnchorKind::Generation), "generation");
    EXPECT_EQ(valueNamed<AnchorKind>("generation"), AnchorKind::Generation);
    // Names have to match in full; one letter more finds nothing.
    EXPECT_EQ(valueNamed<AnchorKind>("generations"), std::nullopt);
}

} // namespace
} // namespace korvo
