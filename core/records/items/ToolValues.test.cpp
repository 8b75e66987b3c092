/*
 * Checks the reading of tool data from JSON literals, and the making of hunks from two texts. The
 * fixture parses each literal into its arena and reads it as a record of kind Command, so the name
 * can stand in for a missing command. Hunks are compared with fixed texts first, then applied to
 * generated ones, which also covers line numbers and counts that nobody wrote down. The remaining
 * tests go through the shapes of edits, the depth of the search, odd numbers, and cuts at the
 * limits.
 */
#include "core/records/items/ToolValues.h"

#include "core/records/items/EditDiff.h"

#include <gtest/gtest.h>

namespace korvo::core {
namespace {

class ToolValuesTest : public testing::Test {
protected:
    ToolValues read(std::string_view data, std::string_view name = "")
    {
        ProviderRecord record;
        record.kind = ProviderRecordKind::Command;
        record.name = name;
        return readToolValues(record, json::parse(data, arena).value(), arena);
    }

    // Copied into a std::string, as the finished text lies in the arena. The limit is far above
    // what the tests put in, so nothing is cut.
    std::string hunk(std::string_view before, std::string_view after)
    {
        LimitedText diff(65536, arena);
        appendHunk(diff, before, after);
        return std::string(diff.finish());
    }

    // Lives as long as the test, because the views in a ToolValues may point into it.
    Arena arena;
};

TEST_F(ToolValuesTest, MakesADiffFromTwoTexts)
{
    // The old text lacks its last newline and the new one has it; that alone makes no difference.
    EXPECT_EQ(hunk("a\nb\nc", "a\nB\nc\n"), "@@ -1,3 +1,3 @@\n a\n-b\n+B\n c\n");
    EXPECT_EQ(hunk("1\n2\n3\n4\n5\n6\n7\n8\n9\n10", "1\n2\n3\n4\n5\n6\n7\n8\n9\nten"),
              "@@ -7,4 +7,4 @@\n 7\n 8\n 9\n-10\n+ten\n");
    EXPECT_EQ(hunk("", "x\ny\n"), "@@ -0,0 +1,2 @@\n+x\n+y\n");
    EXPECT_EQ(hunk("x\ny\n", ""), "@@ -1,2 +0,0 @@\n-x\n-y\n");
    EXPECT_EQ(hunk("same\n", "same"), "");
    EXPECT_EQ(hunk("ab\nc", "b\nc"), "@@ -1,2 +1,2 @@\n-ab\n+b\n c\n"); // "b" alone isn't a whole line of both
    EXPECT_EQ(hunk("a", "a\nb"), "@@ -1,1 +1,2 @@\n a\n+b\n");
    // Two lines match from the front and two from the back, but the new text has only two.
    // Counting them twice would leave less than nothing between the ends.
    EXPECT_EQ(hunk("a\na\na", "a\na"), "@@ -1,3 +1,2 @@\n a\n a\n-a\n"); // no line counts for both ends
}

// Each hunk, applied to the old text, has to give the new one.
TEST_F(ToolValuesTest, MakesDiffsThatApply)
{
    // Every line has to end with a newline, the last one too: without one, end + 1 would be 0 and
    // the loop would not move on.
    const auto split = [](std::string_view text) {
        std::vector<std::string> lines;
        while (!text.empty()) {
            const std::size_t end = text.find('\n');
            lines.emplace_back(text.substr(0, end));
            text.remove_prefix(end + 1);
        }
        return lines;
    };
    // A fixed seed gives the same texts in every run, so a failure can be repeated.
    std::uint32_t seed = 1;
    // Unsigned arithmetic wraps, and the division takes the upper 16 bits. The first call gives
    // 1015568748 / 65536 = 15496, and 15496 % 12 = 4, so the first old text has 4 lines.
    const auto below = [&](std::uint32_t limit) { return (seed = seed * 1664525 + 1013904223) / 65536 % limit; };
    for (int round = 0; round < 2000; ++round) {
        std::string before, after;
        // Up to 11 lines of only three letters: equal lines are frequent, and with them matches at
        // both ends.
        for (std::uint32_t i = 0, lines = below(12); i < lines; ++i)
            before += std::string(1, static_cast<char>('a' + below(3))) + "\n";
        for (std::uint32_t i = 0, lines = below(12); i < lines; ++i)
            after += std::string(1, static_cast<char>('a' + below(3))) + "\n";
        // About half of the rounds only append, which random texts would seldom do.
        if (below(2))
            after = before + after;

        const std::string diff = hunk(before, after);
        std::vector<std::string> patched = split(before);
        // No diff claims that the texts are equal; the old lines then stay as they are and are
        // still compared below.
        if (!diff.empty()) {
            unsigned start = 0, count = 0, newStart = 0, newCount = 0;
            ASSERT_EQ(std::sscanf(diff.c_str(), "@@ -%u,%u +%u,%u @@", &start, &count, &newStart, &newCount), 4);
            std::vector<std::string> old, now;
            const auto lines = split(diff);
            for (const std::string& line : std::span(lines).subspan(1)) {
                // A context line starts with a blank and belongs to both sides, so it passes both
                // tests.
                if (line[0] != '+')
                    old.push_back(line.substr(1));
                if (line[0] != '-')
                    now.push_back(line.substr(1));
            }
            ASSERT_EQ(old.size(), count);
            ASSERT_EQ(now.size(), newCount);
            // Line numbers count from 1, but a hunk with no old lines names the line after which
            // it inserts: "-0,0" means the very front.
            const auto at = patched.begin() + (count != 0 ? start - 1 : start);
            ASSERT_TRUE(std::ranges::equal(old, std::span(at, count))) << diff;
            patched.insert(patched.erase(at, at + count), now.begin(), now.end());
        }
        ASSERT_EQ(patched, split(after)) << before << "->\n" << after << "by\n" << diff;
    }
}

TEST_F(ToolValuesTest, KnowsEveryProvidersShapeOfAnEdit)
{
    const std::string_view aToB = "@@ -1,1 +1,1 @@\n-a\n+b\n";
    // The first case has an empty "edits" beside its two texts and shows that the texts are tried
    // first.
    const struct {
        const char* data;
        const char* name;
        std::string diff;
    } cases[] = {
        {R"({"old_string":"a","new_string":"b","edits":[]})", "", std::string(aToB)},
        {R"({"oldString":"a","newString":"b"})", "", std::string(aToB)},
        {R"({"edits":[{"old_string":"a","new_string":"b"},{"other":1},{"oldString":"a","newString":"b"}]})", "",
         std::string(aToB) + std::string(aToB)},
        {R"({"edits":7,"diff":"not looked at"})", "", ""},
        {R"({"content":"x"})", "Write", "@@ -0,0 +1,1 @@\n+x\n"},
        {R"({"new_source":"x"})", "NotebookEdit", "@@ -0,0 +1,1 @@\n+x\n"},
        {R"({"content":"x"})", "Read", ""},
        {R"({"item":{"changes":[{"path":"f","diff":"@@ -1 +1 @@\n-a\n+b"}]}})", "", "@@ -1 +1 @@\n-a\n+b\n"},
        {R"({"changes":[{"path":"f","diff":"x\n","kind":{"type":"add"}},)"
         R"({"path":"g","diff":"y","kind":{"type":"delete"}}]})",
         "", "--- a/f\n+++ b/f\n@@ -0,0 +1,1 @@\n+x\n--- a/g\n+++ b/g\n@@ -1,1 +0,0 @@\n-y\n"},
        {R"({"changes":[{"diff":"@@ as it is","kind":{"type":"add"}}]})", "", "@@ as it is\n"},
        {R"({"content":[{"type":"text"},{"type":"diff","path":"f","oldText":"a","newText":"b"}]})", "",
         "--- a/f\n+++ b/f\n" + std::string(aToB)},
        {R"({"content":[{"type":"diff","path":"f","oldText":null,"newText":"b"}]})", "", "@@ -0,0 +1,1 @@\n+b\n"},
        {R"({"metadata":{"diff":"ready"}})", "", "ready\n"},
    };
    for (const auto& each : cases)
        EXPECT_EQ(read(each.data, each.name).diff, each.diff) << each.data;
}

TEST_F(ToolValuesTest, FindsCommandOutputAndEnd)
{
    EXPECT_EQ(read(R"({"rawInput":{"command":["git",3,"status"]}})").command, "git status");
    EXPECT_EQ(read(R"({"cmd":"ls","korvoReview":{"command":"rm"}})").command, "ls");
    EXPECT_EQ(read(R"({"korvoReview":{"command":"rm"}})", "name").command, "name");
    EXPECT_EQ(read(R"({"a":{"b":{"command":"two down"}}})").command, "two down");
    // The data is depth 0 and "c" is depth 3, one too deep. With no name to stand in, the command
    // is empty.
    EXPECT_EQ(read(R"({"a":{"b":{"c":{"command":"three down"}}}})").command, "");
    EXPECT_EQ(read(R"({"command":{"not":"text"}})", "name").command, "");

    const ToolValues ended = read(R"({"aggregatedOutput":"a\u0000b","exit_code":-1,"durationMs":12})");
    EXPECT_EQ(ended.output, "a b");
    EXPECT_EQ(ended.exitCode, -1);
    EXPECT_EQ(ended.duration, 12u);
    // 3000000000 is beyond std::int32_t, whose largest value is 2147483647.
    const ToolValues odd = read(R"({"exitCode":3000000000,"durationMs":-5})");
    EXPECT_EQ(odd.exitCode, std::nullopt);
    EXPECT_EQ(odd.duration, std::nullopt);
}

TEST_F(ToolValuesTest, CutsLongTextsWhereTheyCanBeCut)
{
    // The text goes into the JSON unescaped, so a newline has to be passed as the two characters
    // of its escape.
    const auto data = [](std::string_view name, const std::string& text) {
        return fmt::format(R"({{"{}":"{}"}})", name, text);
    };
    // 5,001 bytes are too many, so the command ends after its last whole line.
    EXPECT_EQ(read(data("command", std::string(3000, 'x') + "\\n" + std::string(2000, 'y'))).command,
              std::string(3000, 'x') + "\n");
    // 4,097 bytes: a cut at 4,096 would split the two-byte character, so it goes entirely.
    EXPECT_EQ(read(data("command", std::string(4095, 'x') + "\xc3\xa9")).command, std::string(4095, 'x'));
    // The same from the front: dropping one of 16,385 bytes leaves half a character, which goes
    // too.
    EXPECT_EQ(read(data("output", "\xc3\xa9" + std::string(16383, 'x'))).output, std::string(16383, 'x'));
    EXPECT_EQ(read(data("output", std::string(20000, 'x'))).output.size(), 16384u);
}

} // namespace
} // namespace korvo::core
