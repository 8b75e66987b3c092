/*
 * Builds a tree with a large file, a symbolic link, a hard link and a pipe, erases it, and checks
 * both what is gone and what must survive outside it.
 */
#include "host/state/EraseTree.h"

#include "base/FileDescriptor.h"
#include "base/testing/TemporaryFolder.h"

#include <fcntl.h>
#include <fstream>
#include <gtest/gtest.h>
#include <sys/stat.h>

namespace korvo::host {
namespace {

namespace fs = std::filesystem;

TEST(EraseTree, LeavesNothingReadableAndNothingElseTouched)
{
    const korvo::testing::TemporaryFolder folder;
    fs::create_directories(folder / "tree/deep/er");
    std::ofstream(folder / "kept") << "kept";
    // More than one block of zeros, so the loop that writes them has to go round.
    std::ofstream(folder / "tree/deep/secret") << std::string(100'000, 's');
    fs::create_symlink(folder / "kept", folder / "tree/link");
    // Overwriting through this second name would destroy "kept" as well.
    fs::create_hard_link(folder / "kept", folder / "tree/deep/er/second name");
    ASSERT_EQ(::mkfifo((folder / "tree/pipe").c_str(), 0600), 0);
    // Opened beforehand, as the content stays readable through it after the name is gone.
    std::ifstream open(folder / "tree/deep/secret"); // what a later look at the disk would find

    const FileDescriptor parent = openEntry(AT_FDCWD, folder.path(), O_RDONLY | O_DIRECTORY);
    ASSERT_TRUE(eraseTree(parent.get(), "tree"));
    EXPECT_FALSE(fs::exists(folder / "tree"));
    EXPECT_EQ(std::string(std::istreambuf_iterator<char>(open), {}), std::string(100'000, '\0'));
    EXPECT_EQ(fs::file_size(folder / "kept"), 4u);
    std::string kept;
    std::ifstream(folder / "kept") >> kept;
    EXPECT_EQ(kept, "kept");
    EXPECT_EQ(eraseTree(parent.get(), "tree").error(), Error::FileNotFound);
}

} // namespace
} // namespace korvo::host
