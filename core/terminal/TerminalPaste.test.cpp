/*
 * Tests korvo_terminal_paste by its exact results, by which refusal wins when several apply, and
 * by what a real Bash does with the output. All but the calls with bad or null pointers go through
 * paste, which gathers the outputs into one comparable record.
 */
#include "core/korvo_core.h"
#include "core/testing/Terminal.h"

#include <gtest/gtest.h>

namespace korvo::core {
namespace {

// The defaults describe a single line from which nothing was removed.
struct Paste {
    std::string bytes;
    std::uint32_t kind = 0;
    std::uint32_t lines = 1;
    std::uint32_t removed = 0;
    friend bool operator==(const Paste&, const Paste&) = default;
};

// Length and result start as zeros, so after a refusal the record shows zeros, also for lines,
// where a success gives at least 1.
korvo_status paste(std::string_view text, bool bracketed, std::size_t capacity, Paste& into)
{
    std::vector<std::uint8_t> output(capacity);
    std::size_t length = 0;
    korvo_terminal_paste_result result{};
    const korvo_status status = korvo_terminal_paste(reinterpret_cast<const std::uint8_t*>(text.data()), text.size(),
                                                     bracketed, output.data(), capacity, &length, &result);
    into = {std::string(output.begin(), output.begin() + length), result.kind, result.lines, result.removed};
    return status;
}

TEST(TerminalPaste, KeepsTheTextAndNothingThatDrivesTheTerminal)
{
    // Kind adds 1 for line breaks and 2 for removed characters. The last row loses seven: three
    // from U+0080 to U+009F, then delete, Escape, vertical tab and form feed.
    const std::pair<std::string, Paste> cases[] = {
        {"", {""}},
        {"a\r\nb", {"a\rb", 1, 2}},
        {"a\nb", {"a\rb", 1, 2}},
        {"a\rb", {"a\rb", 1, 2}},
        {"a\n\nb", {"a\r\rb", 1, 3}},
        {"a\r\x01\nb", {"a\r\rb", 3, 3, 1}},
        {"a\tb\u00a0é漢🙂", {"a\tb\u00a0é漢🙂"}},
        {"\u0080a\u0085\u009f\x7f\x1b[201~\v\f", {"a[201~", 2, 1, 7}},
    };
    for (const auto& [text, expected] : cases) {
        Paste result;
        EXPECT_EQ(paste(text, false, text.size(), result), KORVO_SUCCESS);
        EXPECT_EQ(result, expected) << ::testing::PrintToString(text);
    }
    Paste result;
    // Seven bytes of text and twelve for the markers make 19, the least that is accepted, though
    // only 18 are written.
    EXPECT_EQ(paste("a\x1b[201~", true, 19, result), KORVO_SUCCESS);
    EXPECT_EQ(result, (Paste{"\x1b[200~a[201~\x1b[201~", 2, 1, 1}));
}

TEST(TerminalPaste, RefusesInThisOrder)
{
    Paste result;
    const std::string longest(65'536, 'a');
    EXPECT_EQ(paste(longest, false, longest.size(), result), KORVO_SUCCESS);
    // This input breaks all three rules at once, the next one two, so each status shows which
    // check comes first.
    EXPECT_EQ(paste(longest + "\xff", false, 0, result), KORVO_TOO_LARGE);
    EXPECT_EQ(paste("\xff", false, 0, result), KORVO_MALFORMED);
    EXPECT_EQ(paste("", true, 11, result), KORVO_TOO_SHORT);
    EXPECT_EQ(result, (Paste{"", 0, 0, 0})); // as they were

    std::array<std::uint8_t, 32> memory{};
    std::size_t length;
    korvo_terminal_paste_result told;
    // The output starts at the second byte of the text. In the next call the ranges are apart, and
    // only the flag of 2 is wrong.
    EXPECT_EQ(korvo_terminal_paste(memory.data(), 2, 0, memory.data() + 1, 8, &length, &told), KORVO_INVALID_ARGUMENT);
    EXPECT_EQ(korvo_terminal_paste(memory.data(), 2, 2, memory.data() + 8, 8, &length, &told), KORVO_INVALID_ARGUMENT);
    EXPECT_EQ(korvo_terminal_paste(nullptr, 0, 0, nullptr, 0, &length, &told), KORVO_SUCCESS);
}

TEST(TerminalPaste, ReachesBashAsTextAndRunsNothing)
{
    // If the Escape survived, the paste would end at the marker and Bash would take the rest as
    // typed keys.
    const std::string text = "echo 1\r\necho 2\n\x1b[201~echo\t3\n";
    Paste result;
    ASSERT_EQ(paste(text, true, text.size() + 12, result), KORVO_SUCCESS);
    korvo::testing::Bash bash;
    EXPECT_EQ(bash.run(result.bytes + "\x15" "a\r"), std::vector<std::string>{"a"}); // Ctrl-U has taken it all away
    EXPECT_EQ(bash.run(result.bytes + "\r"), (std::vector<std::string>{"echo 1", "echo 2", "[201~echo\t3"}));
}

} // namespace
} // namespace korvo::core
