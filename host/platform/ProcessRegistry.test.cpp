/*
 * Checks the registry and its locks on a real temporary folder, with daemon, offline command and
 * guardian all played by this one process. That works because the locks stand between separately
 * opened descriptors, even inside a process. The lifetime of a descriptor therefore decides who is
 * "at work" in each test.
 */
#include "host/platform/ProcessRegistry.h"

#include "base/PrivateFile.h"
#include "base/testing/TemporaryFolder.h"

#include <gtest/gtest.h>

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

namespace korvo::host {
namespace {

class ProcessRegistryTest : public ::testing::Test {
protected:
    // The registry belongs to the whole process: left open, it would make `begin` in the next test
    // fail with `InvalidState`.
    ~ProcessRegistryTest() override { korvo_host_processes_end(); }

    korvo::testing::TemporaryFolder folder;
    FileDescriptor state{::open(folder.path().c_str(), O_RDONLY | O_DIRECTORY)};
};

TEST_F(ProcessRegistryTest, BeginsOnceAndKeepsOfflineCommandsAway)
{
    EXPECT_EQ(korvo_host_processes_descriptor(), -1);
    ASSERT_TRUE(korvo_host_processes_begin(state.get(), folder.path()).has_value());
    EXPECT_EQ(korvo_host_processes_begin(state.get(), folder.path()).error(), Error::InvalidState);
    EXPECT_EQ(std::filesystem::status(folder / "processes").permissions(), std::filesystem::perms(0700));
    EXPECT_EQ(korvo_host_processes_lock(state.get()).error(), Error::Busy);
    EXPECT_TRUE(openLocked(state.get(), "host.processes", Lock::shared).has_value()) << "guardians share it";

    korvo_host_processes_end();
    EXPECT_EQ(korvo_host_processes_descriptor(), -1);
    // Kept in a variable so that the offline command is still at work when `begin` is tried.
    const auto lock = korvo_host_processes_lock(state.get()).value();
    EXPECT_EQ(korvo_host_processes_begin(state.get(), folder.path()).error(), Error::Busy);
}

TEST_F(ProcessRegistryTest, AGuardianLivesWhileItHoldsItsLease)
{
    EXPECT_FALSE(korvo_host_guardian_lives(state.get()).value());
    ASSERT_TRUE(korvo_host_processes_begin(state.get(), folder.path()).has_value());
    // A locked file with this ending is all that the default count asks of a guardian.
    auto lease = openLocked(korvo_host_processes_registry()->processes.get(), "0123.lease").value();
    korvo_host_processes_end();

    EXPECT_TRUE(korvo_host_guardian_lives(state.get()).value());
    EXPECT_EQ(korvo_host_processes_lock(state.get()).error(), Error::Busy);
    lease.reset();
    EXPECT_TRUE(korvo_host_processes_lock(state.get()).has_value());
    ::chmod((folder / "processes").c_str(), 0750);
    // No lease is held any more, so this error comes from the folder's mode, which is checked
    // before anything is counted.
    EXPECT_EQ(korvo_host_processes_lock(state.get()).error(), Error::UnsafeStateDirectory);
}

TEST_F(ProcessRegistryTest, NobodyKnowsWhileTheFolderIsBeingMade)
{
    // A second opening of the same directory has a lock of its own, and so can play the process
    // that makes the folder.
    const FileDescriptor other(::open(folder.path().c_str(), O_RDONLY | O_DIRECTORY));
    ASSERT_TRUE(lockFile(other.get()).has_value());
    EXPECT_EQ(korvo_host_guardian_lives(state.get()).error(), Error::Busy);
    EXPECT_EQ(korvo_host_processes_begin(state.get(), folder.path()).error(), Error::Busy);
    // The failed `begin` had "host.processes" already, yet must leave no registry behind.
    EXPECT_EQ(korvo_host_processes_descriptor(), -1);
}

} // namespace
} // namespace korvo::host
