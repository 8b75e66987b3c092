/*
 * Runs tables of examples through the functions that read and judge versions, tell a genuine
 * program, and turn version text into numbers. No program is started and no file is opened:
 * outputs, paths and file heads are given as text. The verdicts rest on the host's real
 * declarations, so a change to the reviewed versions there needs a change to that table too.
 */
#include "host/provider/programs/ProgramVersion.h"

#include "host/provider/programs/GenuineProgram.h"
#include "host/provider/programs/ProgramDeclaration.h"
#include "host/provider/programs/VersionNumbers.h"

#include <gtest/gtest.h>

namespace korvo::host {
namespace {

using enum ProviderKind;

TEST(ProgramVersion, IsReadFromWhatTheProgramSays)
{
    // Output is trimmed before its wording is removed. " (Claude Code)" thereby loses the leading
    // space that the suffix needs, and is refused for that and not for being empty. The two rows
    // of ones stand on either side of the limit of 40 characters.
    const struct {
        ProviderKind kind;
        std::string output;
        std::optional<std::string_view> version;
    } cases[] = {
        {Claude, "2.1.303 (Claude Code)\n", "2.1.303"},
        {Claude, " (Claude Code)", std::nullopt},
        {Claude, "2.1.303", std::nullopt},
        {Codex, "codex-cli 0.165.0\r\n", "0.165.0"},
        {Codex, "0.165.0", std::nullopt},
        {Opencode, "opencode v1.18.34", "1.18.34"},
        {Opencode, "v1.18.34", "1.18.34"},
        {Opencode, "1.18.34-beta", std::nullopt},
        {Grok, "1.2.3", std::nullopt},
        {Acp, std::string(40, '1'), std::string_view("1111111111111111111111111111111111111111")},
        {Acp, std::string(41, '1'), std::nullopt},
    };
    for (const auto& each : cases)
        EXPECT_EQ(reportedVersion(each.kind, each.output), each.version) << each.output;
}

TEST(ProgramVersion, IsJudgedByTheDeclarations)
{
    constexpr VersionVerdict reviewed{.qualification = Qualification::Qualified};
    constexpr VersionVerdict newer{.qualification = Qualification::Unqualified};
    constexpr VersionVerdict older{.refusal = VersionRefusal::Older};
    constexpr VersionVerdict outOfRange{.refusal = VersionRefusal::OutOfRange};
    constexpr VersionVerdict unrecognized{.refusal = VersionRefusal::Unrecognized};
    // Being reviewed is a matter of exact text: Codex 0.164.0 qualifies, while the higher 0.164.9
    // is older than the main reviewed version and isn't listed. Claude may go on to later patches
    // but not to 2.2.0, and OpenCode's very next patch is already out of range.
    const struct {
        ProviderKind kind;
        std::string_view version;
        VersionVerdict verdict;
    } cases[] = {
        {Claude, "2.1.303", reviewed},    {Claude, "2.1.290", reviewed},   {Claude, "2.1.358", newer},
        {Claude, "2.2.0", outOfRange},    {Claude, "2.1.200", older},      {Claude, "2.0.9", older},
        {Claude, "1.9.9", outOfRange},    {Claude, "2.1.303-1", unrecognized}, {Claude, "2.1.0303", unrecognized},
        {Codex, "0.164.0", reviewed},     {Codex, "0.177.4", newer},       {Codex, "1.0.0", outOfRange},
        {Codex, "0.164.9", older},        {Opencode, "1.18.34", reviewed}, {Opencode, "1.18.35", outOfRange},
        {Opencode, "1.18.34.1", unrecognized},
    };
    // The declaration is used without a check, so a row may only name a kind that has one.
    for (const auto& each : cases)
        EXPECT_EQ(judgeVersion(programDeclaration(each.kind)->versions(), each.version), each.verdict) << each.version;
}

TEST(GenuineProgram, IsToldByItsPathAndHead)
{
    // The literal is split because "E" is a hexadecimal digit and would otherwise be read as part
    // of the escape before it.
    constexpr std::string_view native = "\x7f" "ELF\2\1\1";
    // Path and head must both fit the kind: a native head at the path of Codex's script is
    // refused, as is Claude's version folder when asked for Codex. A script's first line needs
    // exactly one space after `env`, must run node, and must be seen to end, so the row without a
    // line break fails.
    const struct {
        ProviderKind kind;
        std::string_view path;
        std::string_view head;
        bool genuine;
    } cases[] = {
        {Claude, "/opt/claude", native, true},
        {Claude, "/opt/claude-dev", native, false},
        {Claude, "/home/a/.local/share/claude/versions/2.1.303", native, true},
        {Claude, "/home/a/.local/share/claude/versions/2.1.303-beta.1+b", native, true},
        {Claude, "/home/a/.local/share/claude/versions/2.01.303", native, false},
        {Codex, "/home/a/.local/share/claude/versions/2.1.303", native, false},
        {Claude, "/n/@anthropic-ai/claude-code/bin/claude.exe", native, true},
        {Codex, "/n/@openai/codex/bin/codex.js", native, false},
        {Codex, "/n/@openai/codex/bin/codex.js", "#!/usr/bin/env node\r\n", true},
        {Codex, "/n/@openai/codex/bin/codex.js", "#!/usr/bin/env  node\n", false},
        {Codex, "/n/@openai/codex/bin/codex.js", "#!/opt/node/bin/node\n", true},
        {Codex, "/n/@openai/codex/bin/codex.js", "#!/opt/node/bin/bun\n", false},
        {Codex, "/n/@openai/codex/bin/codex.js", "#!/usr/bin/env node", false},
        {Opencode, "/usr/bin/opencode", "#!/usr/bin/env node\n", false},
        {Acp, "/usr/bin/claude", native, false},
    };
    for (const auto& each : cases)
        EXPECT_EQ(isGenuineProgram(each.kind, each.path, each.head), each.genuine) << each.path << ' ' << each.head;
}

TEST(VersionNumbers, AreNumbersOrNothing)
{
    // One to four numbers up to 65535 are read, and "01" counts as 1. Six digits are refused even
    // for a small value, as "000001" shows, and one bad part makes the whole text null.
    const struct {
        std::string_view text;
        std::string_view json;
    } cases[] = {
        {"2.0.14", "[2,0,14]"}, {"1.2.3.4", "[1,2,3,4]"}, {"01.2", "[1,2]"}, {"65535", "[65535]"}, {"65536", "null"},
        {"000001", "null"},     {"1.2.3.4.5", "null"},    {"1..2", "null"},  {"1.2.", "null"},     {"1.2-beta", "null"},
        {"v1", "null"},         {"", "null"},
    };
    for (const auto& each : cases) {
        std::string json;
        json::Writer writer(json);
        writer.value(parseVersionNumbers(each.text));
        // The text is compared after the writer has finished, so that it is complete JSON; a
        // version that can't be read is written as null.
        ASSERT_TRUE(writer.finish());
        EXPECT_EQ(json, each.json) << each.text;
    }
}

} // namespace
} // namespace korvo::host
