/*
 * Runs `releaseSessionGuardian` on a real temporary folder, with a guardian whose answer the test
 * sets. The calls build on each other: credentials still held, let go, already gone, and at last a
 * link in the folder's place.
 */
#include "host/session/SessionGuardian.h"

#include "base/testing/TemporaryFolder.h"

#include <filesystem>
#include <fstream>
#include <gtest/gtest.h>

namespace korvo::host {
namespace {

struct OneGuardian final : Guardians {
    bool hasLetGo(const core::IncarnationId&) override { return letGo; }
    Outcome forget(const core::IncarnationId&) override
    {
        ++forgotten;
        return {};
    }

    bool letGo = false;
    int forgotten = 0;
};

TEST(SessionGuardian, HoldsOnToTheCredentialsUntilItLetsGo)
{
    const korvo::testing::TemporaryFolder folder;
    const core::IncarnationId incarnation{{1}};
    const std::string& base = folder.path();
    // Must be the name that `removeCredentials` builds; for another one it would find nothing and
    // report success.
    const std::string credentials = base + "/korvo-credential-" + incarnation.text();
    std::filesystem::create_directory(credentials);
    std::ofstream(credentials + "/token") << "secret";

    OneGuardian guardian;
    ASSERT_TRUE(releaseSessionGuardian(guardian, base, incarnation));
    EXPECT_TRUE(std::filesystem::exists(credentials + "/token"));
    guardian.letGo = true;
    ASSERT_TRUE(releaseSessionGuardian(guardian, base, incarnation));
    EXPECT_FALSE(std::filesystem::exists(credentials));
    ASSERT_TRUE(releaseSessionGuardian(guardian, base, incarnation)) << "nothing left to remove";
    // The first call counts too: it left the credentials in place but forgot the guardian.
    EXPECT_EQ(guardian.forgotten, 3);

    // The link leads to a real directory, so only the refusal to follow links makes the opening
    // fail.
    std::filesystem::create_directory_symlink("/", credentials);
    EXPECT_EQ(releaseSessionGuardian(guardian, base, incarnation).error(), Error::UnsafeAccountProfile);
    EXPECT_TRUE(std::filesystem::is_symlink(credentials));
}

} // namespace
} // namespace korvo::host
