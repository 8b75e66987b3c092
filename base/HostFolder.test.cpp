/*
 * Walks through the order of preference in one test, where each step builds on the variables and
 * files of the steps before.
 */
#include "base/HostFolder.h"

#include "base/testing/TemporaryFolder.h"

#include <cstdlib>
#include <fstream>
#include <gtest/gtest.h>

namespace korvo {
namespace {

TEST(HostFolder, IsWhereAHostLivesAlready)
{
    const testing::TemporaryFolder home;
    ::setenv("HOME", home.path().c_str(), 1);
    ::unsetenv("XDG_DATA_HOME");
    const std::string usual = home.path() / ".local/share/korvo/host";
    EXPECT_EQ(hostFolder().value(), usual);
    ::setenv("XDG_DATA_HOME", (home.path() / "data").c_str(), 1);
    EXPECT_EQ(hostFolder().value(), home.path() / "data/korvo/host");

    const auto live = [](const std::string& folder) {
        std::filesystem::create_directories(folder);
        // An empty file will do, because only its existence is looked at.
        std::ofstream(folder + "/host.sqlite");
    };
    live(usual);
    // XDG_DATA_HOME is still set, but its folder holds no database and so loses.
    EXPECT_EQ(hostFolder().value(), usual) << "a service without the desktop's variables began it";
    const std::string older = home.path() / "Library/Application Support/Korvo/CoreHost";
    live(older);
    EXPECT_EQ(hostFolder().value(), older);
}

} // namespace
} // namespace korvo
