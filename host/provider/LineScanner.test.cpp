/*
 * Feeds hand-made lines to the scanner in pieces of various sizes and compares the shortened copy,
 * the list of cuts, the head and the outcome with the values expected. A helper scans a line and
 * returns results of its own, so that two ways of cutting up one line can be compared as a whole.
 * The last tests hand the scan on to the translator and look at the record or refusal that comes
 * of it. Offsets count bytes of the raw line, quotes and brackets included, and an end is one past
 * the last byte.
 */
#include "host/provider/LineScanner.h"

#include "host/provider/HalfCharacters.h"
#include "host/provider/testing/TranslatedSession.h"

namespace korvo::host {
namespace {

constexpr std::size_t mebibyte = 1'048'576;

struct Scanned {
    Outcome outcome;
    std::string copy;
    std::vector<std::string> cuts; // "field start-end kept/decoded"
    std::uint16_t fields;
    std::string id;

    friend bool operator==(const Scanned&, const Scanned&) = default;
};

// The default piece takes the whole line in one `add`, and an empty line makes no call at all. For
// other lines a piece must be at least 1, or the loop never moves on. Each `add` has to succeed
// even when the line is malformed.
Scanned scan(std::string_view line, std::size_t piece = static_cast<std::size_t>(-1))
{
    LineScanner scanner;
    for (std::size_t at = 0; at < line.size(); at += std::min(piece, line.size()))
        EXPECT_TRUE(scanner.add(line.substr(at, piece)));
    // `finish` has to come before the copy, the cuts and the head are read. They become strings
    // here because they die with the scanner.
    Scanned scanned{.outcome = scanner.finish()};
    scanned.copy = scanner.copy();
    for (const TruncatedValue& cut : scanner.truncatedValues())
        scanned.cuts.push_back(fmt::format("{} {}-{} {}/{}", cut.field.value_or("?"), cut.start, cut.end,
                                           cut.keptBytes, cut.decodedBytes));
    scanned.fields = scanner.head().fields;
    scanned.id = scanner.head().id.raw();
    return scanned;
}

// Appends whole units, so the result can be longer than `size` when the unit doesn't divide it.
// 99,999 bytes of "€" are 33,333 characters. An empty unit would never end.
std::string text(std::size_t size, std::string_view unit = "x")
{
    std::string text;
    while (text.size() < size)
        text += unit;
    return text;
}

TEST(LineScanner, ReadsTheSameHoweverTheLineIsCutUp)
{
    constexpr std::string_view line =
        R"( {"id" : "a\"b", "type":"x" , "params":[1, -2.5e3,true,null,{},[],{"a":"ä€😀\n\ud83d\ude00"}], "":""} )";
    const Scanned whole = scan(line);
    EXPECT_TRUE(whole.outcome);
    EXPECT_EQ(whole.copy,
              R"({"id":"a\"b","type":"x","params":[1,-2.5e3,true,null,{},[],{"a":"ä€😀\n\ud83d\ude00"}],"":""})");
    EXPECT_EQ(whole.fields, LineHead::Id | LineHead::Type);
    EXPECT_EQ(whole.id, R"("a\"b")");
    // Pieces this small end inside escapes, numbers, words, the surrogate pair and characters of
    // several bytes, so what is carried from one `add` to the next has to give the same result as
    // the whole line.
    for (std::size_t piece = 1; piece < 20; ++piece)
        EXPECT_EQ(scan(line, piece), whole) << piece;
}

TEST(LineScanner, CutsLongStringsBetweenCharacters)
{
    const std::string plain = text(200'000);
    const std::string euros = text(99'999, "€"); // three bytes each, so 65,535 of them fit
    const std::string escapes = text(200'000, "\\n");
    const std::string line = fmt::format(R"({{"a":"{}","b":["{}"],"c":"{}"}})", plain, euros, escapes);
    // The first string opens at byte 5, and 200,000 bytes with two quotes end at 200,007. The
    // string inside the array goes by the name of the field around it. An escape is two raw bytes
    // but one decoded, so the 65,536 kept of c are 131,072 bytes in the copy.
    const std::vector<std::string> cuts{"a 5-200007 65536/200000", "b 200013-300014 65535/99999",
                                        "c 300020-500022 65536/100000"};
    for (const std::size_t piece : {line.size(), std::size_t{65'537}, std::size_t{1000}}) {
        const Scanned scanned = scan(line, piece);
        EXPECT_TRUE(scanned.outcome);
        EXPECT_EQ(scanned.cuts, cuts);
        EXPECT_EQ(scanned.copy, fmt::format(R"({{"a":"{}","b":["{}"],"c":"{}"}})", plain.substr(0, 65'536),
                                            euros.substr(0, 65'535), escapes.substr(0, 131'072)));
    }
}

TEST(LineScanner, EmptiesContainersWhenRoomRunsOut)
{
    std::string entries;
    for (int i = 0; i < 300'000; ++i)
        entries += "[12345],";
    entries += "0";
    const Scanned scanned = scan(fmt::format(R"({{"type":"user","big":{{"rows":[{}]}},"after":1}})", entries), 4096);
    EXPECT_TRUE(scanned.outcome);
    EXPECT_EQ(scanned.copy, R"({"type":"user","big":{"rows":[]},"after":1})");
    // The bracket stands at byte 29. 300,000 entries of 8 bytes, the last 0 and two brackets make
    // 2,400,003 bytes. The array loses all its entries, not just those that didn't fit, and the
    // field behind it is still copied.
    EXPECT_EQ(scanned.cuts, std::vector<std::string>{"rows 29-2400032 0/2400003"});

    // Without its blocks a message would say nothing.
    const Scanned message = scan(fmt::format(R"({{"message":{{"content":[{}]}},"id":7}})", entries), 4096);
    EXPECT_EQ(message.outcome, Outcome(Error::ProviderLineLimit));
    // The id comes after the content that didn't fit, so the head must still be read once the line
    // has failed.
    EXPECT_EQ(message.id, "7");
}

TEST(LineScanner, CutsWhatIsNestedTooDeep)
{
    const std::string kept = text(31, "[") + text(31, "]");
    EXPECT_EQ(scan(fmt::format(R"({{"a":{}}})", kept)).cuts, std::vector<std::string>());
    const Scanned one = scan(R"({"a":)" + text(31, "[") + "1,[7],2" + text(31, "]") + "}");
    EXPECT_TRUE(one.outcome);
    EXPECT_EQ(one.copy, fmt::format(R"({{"a":{}}})", kept));
    // The brackets start at byte 5, so the 31st is at 35, on level 32 with the object counted. The
    // 7 would be on level 33, so the array around it is emptied: 9 bytes with its brackets.
    EXPECT_EQ(one.cuts, std::vector<std::string>{"a 35-44 0/9"});

    std::string many;
    for (int i = 0; i < 1000; ++i)
        many += fmt::format("{}[[{}]]", i ? "," : "", i);
    // The innermost of the 29 arrays is on level 31, and each of its 1000 entries reaches level
    // 33. Emptying that one array takes a single cut instead of one for each entry.
    const Scanned tree = scan(R"({"a":[1,)" + text(29, "[") + many + text(29, "]") + "],\"b\":2}");
    EXPECT_TRUE(tree.outcome);
    EXPECT_EQ(tree.copy, R"({"a":[1,)" + text(29, "[") + text(29, "]") + "],\"b\":2}");
    EXPECT_EQ(tree.cuts.size(), 1u);
}

TEST(LineScanner, ReplacesHalfCharacters)
{
    // A half is replaced whether the string ends or something else follows. In c the second high
    // half still finds its partner. In f the backslash itself is escaped, so what follows is plain
    // text and stays.
    constexpr std::string_view line =
        R"({"a":"\ud83d","b":"\ude00x","c":"\ud83d\ud83d\ude00","d":"\ud83d\n","e":"\ud83d\u0041","f":"\\ud83d"})";
    constexpr std::string_view repaired =
        R"({"a":"\ufffd","b":"\ufffdx","c":"\ufffd\ud83d\ude00","d":"\ufffd\n","e":"\ufffd\u0041","f":"\\ud83d"})";
    for (const std::size_t piece : {line.size(), std::size_t{1}, std::size_t{7}})
        EXPECT_EQ(scan(line, piece).copy, repaired);
    Arena arena;
    EXPECT_EQ(replaceHalfCharacters(line, arena).value(), repaired);
    // Text that needs no repair comes back as the same memory, by which the translator tells that
    // nothing was replaced.
    EXPECT_EQ(replaceHalfCharacters(repaired, arena).value().data(), repaired.data());
}

TEST(LineScanner, RefusesMalformedLines)
{
    const std::pair<std::string, Error> cases[]{
        {R"({"a":)" + text(4096, "[") + text(4096, "]") + "}", Error::NestingLimit},
        {"[]", Error::InvalidProviderMessage},
        {"7", Error::InvalidProviderMessage},
        {"", Error::UnexpectedEndOfInput},
        {R"({"a":"b)", Error::UnexpectedEndOfInput},
        {R"({"id":1,"id":1})", Error::DuplicateField},
        {R"({"subtype":"","subtype":""})", Error::DuplicateField},
        {"{\"a\":\"\xff\"}", Error::InvalidUtf8},
        {"{\"a\":\"\xe2\x82\"}", Error::InvalidUtf8},
        {R"({"a":"\x"})", Error::SyntaxError},
        {R"({"a":"\ud83d\u12"})", Error::SyntaxError},
        {"{\"a\":\"\n\"}", Error::SyntaxError},
        {R"({"a":01})", Error::SyntaxError},
        {R"({"a":truth})", Error::SyntaxError},
        {R"({"a":1,})", Error::SyntaxError},
        {R"({"a":[1,]})", Error::SyntaxError},
        {R"({"a":[1}})", Error::SyntaxError},
        {R"({"a" 1})", Error::SyntaxError},
        {R"({"a":1}})", Error::SyntaxError},
        {R"({"a":1}{)", Error::SyntaxError},
        {R"({"a":1 2})", Error::SyntaxError},
    };
    for (const auto& [line, error] : cases)
        for (const std::size_t piece : {line.size() + 1, std::size_t{1}})
            EXPECT_EQ(scan(line, piece).outcome, Outcome(error)) << line;
}

TEST(LineScanner, GivesUpOnEndlessLinesButCountsThem)
{
    LineScanner scanner;
    const std::string piece = text(mebibyte);
    ASSERT_TRUE(scanner.add(R"({"id":7,"method":"session/request_permission","params":")"));
    // The limit is 256 pieces, and `<=` makes it 257, so the line does go past it.
    for (std::size_t size = 0; size <= LineScanner::longestLine; size += piece.size())
        ASSERT_TRUE(scanner.add(piece));
    EXPECT_EQ(scanner.finish(), Outcome(Error::ProviderLineLimit));
    EXPECT_GT(scanner.size(), LineScanner::longestLine);
    EXPECT_EQ(scanner.head().method, "session/request_permission");
    EXPECT_EQ(scanner.add("x"), Outcome(Error::ReaderClosed));
}

// A tool that read a long file: the record tells what is missing.
TEST(LongLine, BecomesRecordsThatTellWhatWasCut)
{
    const std::string line =
        fmt::format(R"({{"type":"user","session_id":"s1","message":{{"role":"user","content":)"
                    R"([{{"type":"tool_result","tool_use_id":"t1","content":"{}"}}]}}}})",
                    text(3 * mebibyte));
    LineScanner scanner;
    ASSERT_TRUE(scanner.add(line));
    Arena arena;
    TranslationState state;
    const auto translation = translateLongLine(scanner, {.nativeSession = "s1"}, state, arena);
    ASSERT_TRUE(translation) << errorName(translation.error());
    const std::string record = json::toText(translation->records.front()).value();
    EXPECT_TRUE(core::readProviderRecord(record, arena));
    const std::size_t start = line.find("\"xxx");
    EXPECT_TRUE(record.starts_with(
        fmt::format(R"({{"provider_record_bytes":{},"truncated_values":[{{"start":{},"end":{},"decoded_bytes":3145728,)"
                    R"("kept_bytes":65536,"field":"content","wire_bytes":3145730}}],)",
                    line.size(), start, start + 3'145'730)))
        << record.substr(0, 300);
    EXPECT_EQ(translation->records.front().text->size(), 65'536u);
}

TEST(LongLine, RefusesARequestThatNobodyCanSeeWhole)
{
    LineScanner scanner;
    // The request's id follows the 2 MiB of content, so the refusal can only name it if the head
    // is read beyond the cut.
    ASSERT_TRUE(scanner.add(fmt::format(R"({{"type":"control_request","request":{{"subtype":"can_use_tool",)"
                                        R"("tool_name":"Write","tool_use_id":"t","input":{{"content":"{}"}}}},)"
                                        R"("request_id":"r1"}})",
                                        text(2 * mebibyte))));
    Arena arena;
    TranslationState state;
    const auto translation = translateLongLine(scanner, {}, state, arena);
    ASSERT_TRUE(translation) << errorName(translation.error());
    EXPECT_TRUE(translation->reply.contains(R"("request_id":"r1")")) << translation->reply;
    EXPECT_EQ(translation->records.front().name, "provider_request_refused");
}

} // namespace
} // namespace korvo::host
