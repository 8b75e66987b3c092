/*
 * Tries the resource functions on real processes. The policy can't be taken back, so it runs in
 * forked children that report by their exit status, while sampling and the program's path are
 * tested in the test program itself.
 */
#include "host/platform/Resources.h"

#include <csignal>
#include <filesystem>
#include <gtest/gtest.h>
#include <sys/resource.h>
#include <sys/wait.h>
#include <unistd.h>
#include <vector>

namespace korvo::host {
namespace {

// Limits are for a whole process, so each case has its own. Its status is 0 if all is as it should be.
int statusAfterPolicy(rlimit files, rlim_t expected)
{
    const pid_t child = ::fork();
    if (child == 0) {
        rlimit after{};
        rlimit core{};
        // If SIGPIPE weren't ignored, `raise` would end the child here, and the parent would see a
        // status other than 0.
        const bool right = ::setrlimit(RLIMIT_NOFILE, &files) == 0 && korvo_resource_policy() &&
                           ::getrlimit(RLIMIT_NOFILE, &after) == 0 && after.rlim_cur == expected &&
                           ::getrlimit(RLIMIT_CORE, &core) == 0 && core.rlim_cur == 0 && ::raise(SIGPIPE) == 0;
        ::_exit(right ? 0 : 1);
    }
    // Stays -1 when `fork` failed and there is no child to wait for, so that this can't pass for
    // success.
    int status = -1;
    ::waitpid(child, &status, 0);
    return status;
}

TEST(Resources, TheHostMayOpenManyFilesAndLeavesNoCore)
{
    // In turn: the hard limit is below the wanted number, above it, and the soft limit exceeds it
    // already.
    EXPECT_EQ(statusAfterPolicy({.rlim_cur = 256, .rlim_max = 4096}, 4096), 0);
    EXPECT_EQ(statusAfterPolicy({.rlim_cur = 1024, .rlim_max = 20'000}, 10'240), 0);
    EXPECT_EQ(statusAfterPolicy({.rlim_cur = 15'000, .rlim_max = 20'000}, 15'000), 0);
}

TEST(Resources, ASampleFollowsWhatIsUsed)
{
    const auto before = korvo_resource_sample();
    ASSERT_TRUE(before);
    // Filling the 64 MiB touches each page; memory merely reserved wouldn't count as resident.
    std::vector<char> memory(64 << 20, 'x');
    const auto after = korvo_resource_sample();
    ASSERT_TRUE(after);
    // Half is enough, as other pages of the process may leave memory meanwhile.
    EXPECT_GT(after->residentBytes, before->residentBytes + memory.size() / 2);
    EXPECT_GE(after->peakResidentBytes, after->residentBytes);
    EXPECT_GT(after->minorFaults, before->minorFaults);
    EXPECT_GE(after->userNanoseconds + after->systemNanoseconds, before->userNanoseconds + before->systemNanoseconds);
}

TEST(Resources, KnowsItsOwnProgram)
{
    EXPECT_EQ(std::filesystem::path(korvo_host_self_executable()).filename(), "host-platform-tests");
}

} // namespace
} // namespace korvo::host
