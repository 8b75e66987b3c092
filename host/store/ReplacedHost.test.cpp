/*
 * Checks which folder names count as resets, and which contents of a marker name a host, with real
 * files in a temporary folder.
 */
#include "host/store/ReplacedHost.h"

#include "base/FileDescriptor.h"
#include "base/testing/TemporaryFolder.h"

#include <fcntl.h>
#include <fstream>
#include <gtest/gtest.h>

namespace korvo::host {
namespace {

namespace fs = std::filesystem;

TEST(ReplacedHost, IsNamedByTheLatestReset)
{
    const korvo::testing::TemporaryFolder folder;
    EXPECT_EQ(findLatestReset(folder / "missing"), std::nullopt);
    // The last one has 13 digits, one more than is allowed. In "reset-9x" a number is read, but it
    // doesn't reach the end of the name.
    for (const char* name : {"reset-0", "reset-", "reset-x", "reset-9x", "reset--9", "reset-1234567890123"})
        fs::create_directory(folder / name);
    EXPECT_EQ(findLatestReset(folder.path()), std::nullopt);
    // Zeros in front don't change the value: 12 beats 7.
    for (const char* name : {"reset-7", "reset-0012"})
        fs::create_directory(folder / name);
    EXPECT_EQ(findLatestReset(folder.path()), 12);

    const FileDescriptor state = openEntry(AT_FDCWD, folder.path(), O_RDONLY | O_DIRECTORY);
    const std::string host(32, 'a');
    // The folder is there but has no marker, which is no error.
    EXPECT_EQ(readReplacedHost(state.get(), 7).value(), std::nullopt);
    // One digit short, capitals, and a line end are all turned down; only the exact 32 digits name
    // a host.
    for (const std::string& content : {host.substr(1), std::string(32, 'A'), host + "\n", host}) {
        std::ofstream(folder / "reset-7/replaced-host") << content;
        fs::permissions(folder / "reset-7/replaced-host", fs::perms(0600));
        EXPECT_EQ(readReplacedHost(state.get(), 7).value().has_value(), content == host) << content;
    }
    fs::permissions(folder / "reset-7/replaced-host", fs::perms(0644));
    EXPECT_EQ(readReplacedHost(state.get(), 7).error(), Error::UnsafeStateFile);
}

} // namespace
} // namespace korvo::host
