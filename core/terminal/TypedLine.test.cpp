/*
 * Follows a typed line through its uses: editing by keys, the diagnostic record, the search for it
 * on the screen, the digest for a confirmation, and finally the comparison with a real Bash. Most
 * tests have fixed examples, while the last one draws keys from RandomKeys and compares only lines
 * that the editor claims to know.
 */
#include "base/Hash.h"
#include "core/terminal/ScreenLineMatch.h"
#include "core/terminal/TerminalConfirmation.h"
#include "core/terminal/TerminalInputDiagnostic.h"
#include "core/testing/Terminal.h"

#include <gtest/gtest.h>
#include <random>

namespace korvo::core {
namespace {

// Ignores the result of each feed, so a key that ends the line neither stops the loop nor clears
// the text.
TypedLine fed(std::string_view keys)
{
    TypedLine line;
    for (const char key : keys)
        feedTypedLine(line, static_cast<Byte>(key));
    return line;
}

TEST(TypedLine, FollowsErasingKeysAndPastes)
{
    struct Case {
        std::string keys;
        std::string text;
        bool unknown = false;
        TypedLineState state = TypedLineState::Ground;
    };
    // Ctrl-W on "git push  " skips the two blanks at the end, then cuts behind the blank before
    // "push", which leaves "git ". In the paste with "\x1b[201x" the five matching bytes return to
    // the text once the x breaks the match, and of two Escapes in a row the second starts a new
    // match. "2001" has four parameter bytes, so it begins no paste. The 4097th character isn't
    // stored and makes the line unknown.
    const Case cases[] = {
        {"lx\x7fs", "ls"},
        {"\x7f\x08é\x7f", ""},
        {"git push  \x17", "git "},
        {"git\x17", ""},
        {"a\t", "a", true},
        {"a\t\x15", "", true}, // who knows where the cursor was
        {"a\t\x03" "b", "b"},
        {"e\u0301\x7f", "e", true}, // shells erase the letter with its accent
        {"\x1b[200~a\rb\x1b[201~", "a\nb"},
        {"\x1b[200~\x1b[201x\x1b\x1b[201~", "\x1b[201x\x1b"},
        {"\x1b[200~a\x01", "a\x01", true, TypedLineState::Paste},
        {"\x1b[2001~a", "a", true},
        {"\x1b[A", "", true},
        {"\x1b", "", false, TypedLineState::Escape},
        {std::string(4096, 'x'), std::string(4096, 'x')},
        {std::string(4097, 'x'), std::string(4096, 'x'), true},
    };
    for (const Case& expected : cases) {
        const TypedLine line = fed(expected.keys);
        EXPECT_EQ(line.view(), expected.text) << ::testing::PrintToString(expected.keys);
        EXPECT_EQ(line.unknown, expected.unknown) << ::testing::PrintToString(expected.keys);
        EXPECT_EQ(line.state, expected.state) << ::testing::PrintToString(expected.keys);
    }
}

TEST(TypedLine, GoesToTheNextHostAsARecord)
{
    // The bytes are written as numbers, so even 0xFF, which is no UTF-8, survives. Nine parameter
    // digits are typed, but only the first eight are kept, and without a final byte the state is
    // still the control sequence.
    const TypedLine line = fed("ls \xff\x1b[123456789");
    TerminalInputDiagnostic diagnostic{
        .version = 1, .sequence = 7, .resync = InputResync::Probe, .terminal = snapshotTypedLine(line, 3)};
    EXPECT_EQ(writeTerminalInputDiagnostic(diagnostic).value(),
              R"({"version":1,"sequence":7,"resync":"probe","terminal":{"line":[108,115,32,255],"unknown":false,)"
              R"("state":"csi","params":"12345678","paste_match":0,"canonical_bytes":3}})");
    diagnostic.terminal.reset();
    EXPECT_EQ(writeTerminalInputDiagnostic(diagnostic).value(), R"({"version":1,"sequence":7,"resync":"probe"})");
    EXPECT_EQ(writeTerminalInputDiagnostic(diagnostic, {.nullWhenAbsent = true}).value(),
              R"({"version":1,"sequence":7,"resync":"probe","terminal":null})");
}

std::vector<ScreenCell> cellsOf(std::u32string_view text)
{
    std::vector<ScreenCell> cells;
    for (const char32_t character : text) {
        cells.push_back({character});
        // A rule just wide enough for these tests: from U+4E00 on a character takes a second cell,
        // a tail without a character of its own.
        if (character >= U'一')
            cells.push_back({0, CellPart::WideTail});
    }
    return cells;
}

TEST(TypedLine, IsFoundOnTheScreenBehindItsPrompt)
{
    const auto match = [](std::u32string_view screen, std::string_view typed, bool continues = false) {
        const auto cells = cellsOf(screen);
        return matchTypedLineOnScreen({cells, cells.size(), continues}, typed);
    };
    const auto found = match(U"$ ls -la", "ls -la");
    ASSERT_TRUE(found);
    EXPECT_EQ(found->startColumn, 2);
    // The hash covers the prompt and not the command, so "$ " gives the same value before both
    // commands, while "# " gives another.
    EXPECT_EQ(found->promptHash, match(U"$ rm", "rm")->promptHash);
    EXPECT_NE(found->promptHash, match(U"# rm", "rm")->promptHash);
    // Columns count cells, not characters: the first wide character fills columns 0 and 1 and the
    // blank column 2.
    EXPECT_EQ(match(U"漢 漢é", "漢é")->startColumn, 3);
    // No match when text follows the typed part, when the prompt is missing or blank, when the row
    // continues, or when nothing was typed.
    EXPECT_FALSE(match(U"$ ls -la", "ls -l"));
    EXPECT_FALSE(match(U"ls", "ls"));
    EXPECT_FALSE(match(U"  ls", "ls"));
    EXPECT_FALSE(match(U"$ ls", "ls", true));
    EXPECT_FALSE(match(U"$ ls", ""));
    EXPECT_FALSE(match(U"$" + std::u32string(512, U'x'), "x"));
}

TEST(TypedLine, IsConfirmedForOneTerminalAndText)
{
    using Kind = TerminalController::Kind;
    const std::array<Byte, 2> host{1, 2};
    const auto digestFor = [&](Kind kind, TerminalScreen screen, std::uint64_t counter, std::string_view first,
                               std::string_view second) {
        return terminalConfirmDigest({.kind = kind}, host, host, screen, counter, first, second, "");
    };
    // A set drops equal values, so six entries mean that all six digests differ. The last one has
    // the same letters as the first, divided differently between the two texts.
    const std::set digests{
        digestFor(Kind::Local, TerminalScreen::Primary, 1, "a", "b"),
        digestFor(Kind::Remote, TerminalScreen::Primary, 1, "a", "b"),
        digestFor(Kind::Agent, TerminalScreen::Primary, 1, "a", "b"),
        digestFor(Kind::Local, TerminalScreen::Alternate, 1, "a", "b"),
        digestFor(Kind::Local, TerminalScreen::Primary, 2, "a", "b"),
        digestFor(Kind::Local, TerminalScreen::Primary, 1, "ab", ""),
    };
    EXPECT_EQ(digests.size(), 6u);

    using namespace std::string_view_literals;
    // Spells out the digest's input: a label and the kind, each ended by a zero, both hosts, the
    // screen, the counter as eight bytes with the lowest first, then each text behind its length
    // in eight bytes. The sv suffix keeps the zeros, at which a plain C string would end.
    EXPECT_EQ(digestFor(Kind::Local, TerminalScreen::Primary, 1, "a", ""),
              digest<Sha256>("korvo-terminal-confirm-v1\0local\0\1\2\1\2primary\1\0\0\0\0\0\0\0"
                             "\1\0\0\0\0\0\0\0a\0\0\0\0\0\0\0\0\0\0\0\0\0\0\0\0"sv));
}

// Bash runs a pasted text line by line.
std::vector<std::string> linesOf(std::string_view text)
{
    // Blank lines are left out because Bash runs no command for them.
    std::vector<std::string> lines;
    for (const auto part : std::views::split(text, '\n'))
        if (const std::string_view line(part.begin(), part.end()); line.find_first_not_of(" \t") != line.npos)
            lines.emplace_back(line);
    return lines;
}

class RandomKeys {
public:
    std::string key()
    {
        switch (number(12)) {
        case 0:
            return oneOf({"\x7f", "\x08", "\x17", "\x15"});
        case 1:
            return "\x7f";
        case 2:
            return "\x1b[200~" + pasted() + "\x1b[201~";
        case 3:
            // Other keys come up in about one of 48 draws, a twelfth times a quarter. Each leaves
            // the line unknown, and more of them would leave few lines to compare.
            return number(4) != 0 ? letter() : otherKey();
        default:
            return letter();
        }
    }

    std::size_t number(std::size_t below) { return random_() % below; }

private:
    std::string oneOf(std::initializer_list<std::string_view> choices)
    {
        return std::string(choices.begin()[number(choices.size())]);
    }

    // What leaves the shell alone with the line: cursor keys, Alt with a letter, searching, quoting and so on.
    std::string otherKey()
    {
        if (number(2) == 0)
            return "\x1b" + oneOf({"[A", "[D", "[C", "[H", "[3~", "OD", "[1;5D", "b", "d", "3", "\x7f", "\x1b"});
        return oneOf({"\x01", "\x02", "\x0b", "\x12", "\x14", "\x16", "\x19", "\x1d", "\x1f", "\t"});
    }

    std::string letter() { return oneOf({"a", "b", "x", " ", " ", "é", "漢", "🙂", "e\u0301", "-", "/", "."}); }

    std::string pasted()
    {
        std::string text;
        // The pieces "\x1b[20" and "\x1b[201" begin like the end marker without completing it, so
        // the matching has to give them back as text.
        for (std::size_t count = number(6); count-- > 0;)
            text += number(3) != 0 ? letter() : oneOf({"\n", "\r", "\t", "\x1b", "\x1b[20", "\x7f", "\x1b[201"});
        return text;
    }

    // The fixed seed gives the same keys on each run, so a failure can be repeated.
    std::mt19937 random_{20};
};

// Types the same keys into both. What the editor claims to know must be what bash runs.
TEST(TypedLine, IsTheLineThatBashRuns)
{
    korvo::testing::Bash bash;
    RandomKeys random;
    // Counts only the lines that were compared; unknown ones don't use up the 200.
    for (int compared = 0; compared < 200;) {
        TypedLine line;
        std::string keys;
        for (std::size_t count = random.number(20); count-- > 0;)
            keys += random.key();
        // A true result means that Bash would have run something already, so the line no longer
        // counts as known. The right side is evaluated first, so what the feed itself sets in
        // unknown isn't lost.
        for (const char key : keys)
            line.unknown |= feedTypedLine(line, static_cast<Byte>(key));
        if (line.unknown)
            continue;
        // The final carriage return goes to Bash alone, since the line holds only the text before
        // it.
        ASSERT_EQ(bash.run(keys + "\r"), linesOf(line.view())) << ::testing::PrintToString(keys);
        ++compared;
    }
}

} // namespace
} // namespace korvo::core
