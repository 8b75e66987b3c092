/*
 * Installs a shell script in place of the real program and checks which pins are accepted, that
 * the filter runs the pinned copy, and that the state directory is empty again afterwards.
 */
#include "host/state/GitLfs.h"

#include "base/Hash.h"
#include "base/Text.h"
#include "base/testing/Program.h"
#include "base/testing/SeededRandom.h"
#include "base/testing/TemporaryFolder.h"

#include <fstream>
#include <gtest/gtest.h>

namespace korvo::host {
namespace {

namespace fs = std::filesystem;

TEST(GitLfs, RunsTheVeryProgramThatWasPinned)
{
    const korvo::testing::TemporaryFolder folder;
    korvo::testing::SeededRandom random;
    // The apostrophe and the space in the path put the script's quoting to the test.
    const StateFolder state = StateFolder::open(folder / "a person's state").value();
    const std::string program = "#!/bin/sh\necho \"filtered by $1\"\n";
    const std::string installed = folder / "git-lfs";
    std::ofstream(installed) << program;
    const std::string missing = folder / "missing";
    const std::array<const char*, 2> places = {missing.c_str(), installed.c_str()};
    const std::string pin = hexText(digest<Sha256>(program));

    const auto errorFor = [&](std::string_view digest) {
        return PinnedGitLfs::install(state, digest, random, places).error();
    };
    // The pin is right, but the file was created without the right to execute.
    EXPECT_EQ(errorFor(pin), Error::GitLFSUnavailable) << "it can't be run";
    fs::permissions(installed, fs::perms(0755));
    // One digit short, one too many, no hexadecimal digits, another program's digest, and nothing.
    for (const std::string& digest :
         {pin.substr(1), pin + "0", std::string(64, 'g'), std::string(64, '0'), std::string()})
        EXPECT_EQ(errorFor(digest), Error::InvalidGitLFSPin) << digest;
    EXPECT_TRUE(fs::is_empty(state.path()));
    {
        const PinnedGitLfs pinned = PinnedGitLfs::install(state, pin, random, places).value();
        // Replaces the installed program after pinning; the filter must still give the old output.
        std::ofstream(installed) << "#!/bin/sh\necho replaced\n";
        korvo::testing::Program filter({pinned.filter()});
        EXPECT_EQ(filter.readToEnd(), "filtered by filter-process\n");
        EXPECT_EQ(filter.wait(), 0);
    }
    EXPECT_TRUE(fs::is_empty(state.path()));
}

} // namespace
} // namespace korvo::host
