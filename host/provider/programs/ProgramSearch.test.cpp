/*
 * Searches a temporary folder laid out like a computer with agent programs, and checks what is
 * said of each installation. A test first puts files and links in place, names the PATH folders,
 * and may set pins or a home. Every `find` then runs the whole search anew on that shared state,
 * so a file removed or a pin set between two calls shows in the second. The later tests also cover
 * opening a program, the limits on PATH and on sentences, and the refusal of Grok.
 */
#include "host/provider/programs/ProgramSearch.h"

#include "base/testing/TemporaryFolder.h"
#include "host/platform/StateEntries.h"
#include "host/provider/programs/ProgramFile.h"

#include <algorithm>
#include <filesystem>
#include <fstream>
#include <gtest/gtest.h>

namespace korvo::host {
namespace {

namespace files = std::filesystem;

class ProgramSearchTest : public ::testing::Test {
protected:
    korvo::testing::TemporaryFolder folder;
    ExecutablePins pins;
    ProgramPlaces places;

    // An executable file; without a text of its own a native program.
    std::string put(const std::string& path, std::string_view text = "\x7f" "ELF")
    {
        const files::path full = folder.path() / path;
        files::create_directories(full.parent_path());
        std::ofstream(full) << text;
        // A newly written file has no right to execute, so without this step it would not count as
        // a program that may be run.
        files::permissions(full, files::perms::owner_all);
        return full;
    }

    // Adds to PATH in the order given and keeps what an earlier call put there: {"one", "two"}
    // becomes "<folder>/one:<folder>/two". The order matters, as the first match can win.
    void search(std::initializer_list<std::string> folders)
    {
        for (const std::string& each : folders)
            places.path += (places.path.empty() ? "" : ":") + (folder.path() / each).string();
    }

    Installation find(std::string_view id)
    {
        // The list dies with this call, so the entry is returned as a copy. The id has to be one
        // that the host offers, because the result of the search is read without comparing it with
        // the end.
        auto all = findInstallations(pins, places).value();
        return std::ranges::find(all, id, &Installation::id)[0];
    }
};

TEST_F(ProgramSearchTest, TellsEveryInstallationInItsOwnEntry)
{
    const std::string claude = put("one/claude", "#!/bin/sh\n");
    const std::string first = put("one/codex");
    const std::string second = put("two/codex");
    const std::string gemini = put("two/gemini", "#!/bin/sh\n");
    // A second gemini further down PATH is no conflict: the entry below is still `Found`, with the
    // one from "two". Two different codex programs, in contrast, need a pin.
    put("three/gemini", "#!/bin/sh\n");
    put("two/grok");
    // "one" stands in PATH twice, yet the sentence about codex names its program once.
    search({"one", "two", "three", "one"});

    EXPECT_EQ(find("claude").state, InstallationState::Incompatible);
    EXPECT_EQ(find("claude").action, "Unrecognized claude launcher at " + claude +
                                         ". Confirm it with --provider-executable claude=/absolute/path.");
    EXPECT_EQ(find("codex").action, "Multiple codex executables found on PATH (" + first + ", " + second +
                                        "). Confirm one with --provider-executable codex=/absolute/path.");
    EXPECT_EQ(find("opencode").state, InstallationState::Missing);
    EXPECT_EQ(find("gemini").state, InstallationState::Found);
    EXPECT_EQ(find("gemini").executable, gemini);
    EXPECT_EQ(find("grok").state, InstallationState::Incompatible);
    EXPECT_TRUE(find("grok").startBlocked);

    // The pin settles which of the two programs is meant. Once that file is gone the entry turns
    // to `Missing`, although "one/codex" still exists, since a pin has no fallback.
    ASSERT_TRUE(pins.set({"codex", second}));
    EXPECT_EQ(find("codex").executable, second);
    files::remove(second);
    EXPECT_EQ(find("codex").state, InstallationState::Missing);
}

TEST_F(ProgramSearchTest, TakesOneProgramReachedByTwoWaysForOne)
{
    const std::string program = put("one/codex");
    files::create_directories(folder.path() / "two");
    files::create_symlink(program, folder.path() / "two/codex");
    // The link is met first, but the entry names the real path, and two names for one file ask for
    // no confirmation.
    search({"two", "one"});
    EXPECT_EQ(find("codex").executable, program);
}

TEST_F(ProgramSearchTest, KeepsItsSentencesShortEnoughForApps)
{
    // Two folders of 200 letters make a path of more than 400 characters, while each name stays
    // below the 255 bytes that common file systems allow. A sentence with both codex paths would
    // be too long, so the expected one names neither.
    const std::string deep = std::string(200, 'a') + "/" + std::string(200, 'b');
    put(deep + "/codex");
    put("two/codex");
    search({deep, "two"});
    EXPECT_EQ(find("codex").action, "Confirm the codex installation on this computer with --provider-executable "
                                    "codex=/absolute/path.");
}

TEST_F(ProgramSearchTest, RefusesPinsThatDontNameAProgramExactly)
{
    const std::string program = put("one/codex");
    files::create_symlink(program, folder.path() / "link");
    const ProviderPin sound{"codex", program};
    // Refused in turn: an empty path, a provider that takes no pin, a relative path, a link
    // instead of the real path, an absent file, a folder, a file without the right to execute, and
    // one provider named twice even with the same sound path.
    const std::vector<ProviderPin> refused[] = {
        {{"codex", ""}},
        {{"gemini", program}},
        {{"codex", "relative"}},
        {{"codex", folder / "link"}},
        {{"codex", folder / "absent"}},
        {{"codex", folder.path()}},
        {{"codex", "/etc/passwd"}},
        {sound, sound},
    };
    for (const auto& each : refused)
        EXPECT_EQ(ExecutablePins::of(each).error(), Error::InvalidProviderExecutable) << each.back().executable;
    // Two providers may share one path; only the repeated provider is refused above.
    EXPECT_TRUE(ExecutablePins::of(std::vector{sound, ProviderPin{"claude", program}}));
}

TEST_F(ProgramSearchTest, LooksInNoMoreThan128Folders)
{
    // 127 colons separate 128 empty entries, which is just allowed. One more colon makes 129, so
    // empty entries count towards the limit too.
    places.path = std::string(127, ':');
    EXPECT_TRUE(findInstallations(pins, places));
    places.path += ':';
    EXPECT_EQ(findInstallations(pins, places).error(), Error::HostPathLimit);
}

TEST_F(ProgramSearchTest, FollowsCodexsLauncherToTheNativeProgram)
{
    const std::string launcher = put("lib/node_modules/@openai/codex/bin/codex.js", "#!/usr/bin/env node\n");
#if defined(__x86_64__)
    // The native program lies in a package beside the launcher's own, and its folder names depend
    // on the processor the test is built for.
    const std::string package = "lib/node_modules/@openai/codex-linux-x64/";
    const std::string target = "x86_64-unknown-linux-musl";
#else
    const std::string package = "lib/node_modules/@openai/codex-linux-arm64/";
    const std::string target = "aarch64-unknown-linux-musl";
#endif
    put(package + "package.json", "{}");
    const std::string native = put(package + "vendor/" + target + "/bin/codex");
    files::create_directories(folder.path() / "bin");
    files::create_symlink(launcher, folder.path() / "bin/codex");
    search({"bin"});

    // The search stops at the launcher's real path. Opening the program goes one step further,
    // from the link through the script to the native file.
    EXPECT_EQ(find("codex").executable, launcher);
    const auto program = openProgram(folder / "bin/codex");
    ASSERT_TRUE(program);
    EXPECT_EQ(program->path, native);
    // The file still begins as a native program and opens as before, but its identity must differ,
    // which is how a replaced program is noticed.
    std::ofstream(native, std::ios::app) << "changed";
    EXPECT_NE(openProgram(native)->identity, program->identity);
    EXPECT_EQ(openProgram(put("script", "#!/bin/sh\n")).error(), Error::ProviderNativeExecutableRequired);
}

TEST_F(ProgramSearchTest, KnowsGrokUnderAnyName)
{
    places.home = folder.path();
    const std::string grok = put(".grok/bin/grok");
    const std::string other = put("bin/other");
    // A hard link has no target to follow, so "bin/helper" can be known as Grok only by being the
    // same file as the one under the home folder.
    files::create_hard_link(grok, folder.path() / "bin/helper");
    files::create_symlink(grok, folder.path() / "bin/link");
    const struct {
        ProviderKind kind;
        std::string path;
        bool refused;
    } cases[] = {
        {ProviderKind::Grok, other, true},
        {ProviderKind::Codex, other, false},
        {ProviderKind::Codex, "grok", true},
        {ProviderKind::Acp, folder / "bin/helper", true},
        {ProviderKind::Acp, folder / "bin/link", true},
        {ProviderKind::Acp, "relative", false},
    };
    // `refuseGrok` succeeds when the program may be used, hence the negation. The kind Grok is
    // refused even with a harmless path, and a bare "grok" is refused by its name for another
    // kind.
    for (const auto& each : cases)
        EXPECT_EQ(!refuseGrok(each.kind, each.path, places), each.refused) << each.path;
    // The version in the folder must come back in the file name, and an architecture must follow
    // the platform; the next two lines each break one of these.
    EXPECT_TRUE(isGrokExecutablePath("/opt/Caskroom/grok-build/1.2.3/grok-1.2.3-macos-aarch64"));
    EXPECT_FALSE(isGrokExecutablePath("/opt/Caskroom/grok-build/1.2.3/grok-1.2.4-macos-aarch64"));
    EXPECT_FALSE(isGrokExecutablePath("/opt/Caskroom/grok-build/1.2.3/grok-1.2.3-linux"));
}

} // namespace
} // namespace korvo::host
