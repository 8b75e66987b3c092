/*
 * Exercises the record with real files in a temporary folder, a clock set by hand and a child
 * process that really gets a signal. A run object dropped without `end` stands for a host that
 * vanished, and the next `begin` tells what it found.
 */
#include "host/state/RunDiagnostics.h"

#include "base/testing/SettableClock.h"
#include "base/testing/TemporaryFolder.h"

#include <csignal>
#include <fcntl.h>
#include <fstream>
#include <gtest/gtest.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

namespace korvo::host {
namespace {

class RunDiagnosticsTest : public ::testing::Test {
protected:
    RunDiagnostics begin() { return RunDiagnostics::begin(folder.get(), clock, systemRandom()).value(); }

    void put(std::string_view content)
    {
        // The temporary stream closes at the end of this statement, so the content is written
        // before the mode changes.
        std::ofstream(path, std::ios::binary) << content;
        ::chmod(path.c_str(), 0600);
    }

    // Declared first because the path and the folder descriptor below are initialised from it.
    korvo::testing::TemporaryFolder place;
    const std::string path = place / "host.diagnostics";
    const FileDescriptor folder = openEntry(AT_FDCWD, place.path(), O_RDONLY | O_DIRECTORY);
    korvo::testing::SettableClock clock;
};

TEST_F(RunDiagnosticsTest, TellsAnOrderlyEndFromOneWithoutNotice)
{
    {
        RunDiagnostics run = begin();
        EXPECT_FALSE(run.lastRunWasUnclean()) << "there was none";
        ASSERT_TRUE(run.end(systemRandom()));
    }
    // The temporary run is destroyed within this statement without `end`, which leaves the unclean
    // record for the next start.
    EXPECT_FALSE(begin().lastRunWasUnclean()) << "and this one goes without an end";

    clock.milliseconds = 5'000'000;
    // The clock's 5,000,000 milliseconds are 5,000 seconds, the time of the start that notices.
    // The build comes from the record that the vanished run left.
    const CrashRecord crash{.timestamp = 5'000, .build = 9, .fault = CrashFault::uncleanShutdown};
    {
        RunDiagnostics run = begin();
        EXPECT_TRUE(run.lastRunWasUnclean());
        EXPECT_EQ(run.lastCrash(), crash);
        ASSERT_TRUE(run.end(systemRandom()));
    }
    clock.milliseconds = 6'000'000;
    const RunDiagnostics run = begin();
    EXPECT_FALSE(run.lastRunWasUnclean());
    EXPECT_EQ(run.lastCrash(), crash) << "it stays the latest one";
}

TEST_F(RunDiagnosticsTest, TellsOfAFatalSignal)
{
    // The run begins in the child, so that the handler and the death of the process stay out of
    // the test's own process.
    const pid_t child = ::fork();
    if (child == 0) {
        const RunDiagnostics run = begin();
        ::raise(SIGBUS);
        ::_exit(0);
    }
    int status = 0;
    ASSERT_EQ(::waitpid(child, &status, 0), child);
    // The handler ends the process by an exit with 128 plus the signal. A status of 0 would mean
    // that `raise` had returned.
    EXPECT_EQ(WEXITSTATUS(status), 128 + SIGBUS);

    const RunDiagnostics run = begin();
    EXPECT_TRUE(run.lastRunWasUnclean());
    ASSERT_TRUE(run.lastCrash());
    EXPECT_EQ(run.lastCrash()->fault, CrashFault::fatalSignal);
    EXPECT_EQ(run.lastCrash()->signal, SIGBUS);
    EXPECT_GT(run.lastCrash()->timestamp, 1'700'000'000);
}

TEST_F(RunDiagnosticsTest, StartsBesideAnythingUnreadable)
{
    // Nothing, an empty line, an object without its required members and a line cut short all give
    // no record. So the expected crash has no build, just the time of the untouched clock.
    for (const std::string_view content : {std::string_view(""), std::string_view("\n"), std::string_view("{}\n"),
                                           std::string_view("{\"version\":1,\"build\":9,\"started\":1,\"cl")}) {
        put(content);
        const RunDiagnostics run = begin();
        EXPECT_TRUE(run.lastRunWasUnclean()) << content;
        EXPECT_EQ(run.lastCrash(), CrashRecord{.timestamp = 1'800'000'000}) << content;
    }
    put(std::string(100'000, 'x'));
    EXPECT_TRUE(begin().lastRunWasUnclean());

    // What others could have put there is neither read nor replaced.
    ::chmod(path.c_str(), 0644);
    EXPECT_EQ(RunDiagnostics::begin(folder.get(), clock, systemRandom()).error(), Error::UnsafeStateFile);
}

} // namespace
} // namespace korvo::host
