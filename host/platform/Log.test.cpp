#include "host/platform/Log.h"

#include "base/FileDescriptor.h"
#include "base/testing/TemporaryFolder.h"

#include <array>
#include <cstdlib>
#include <fcntl.h>
#include <fstream>
#include <gtest/gtest.h>
#include <sstream>
#include <sys/socket.h>
#include <sys/stat.h>
#include <sys/un.h>
#include <unistd.h>

namespace korvo::host {
namespace {

// Takes the place of the journal and, for the log's start, of standard error.
class LogTest : public ::testing::Test {
protected:
    korvo::testing::TemporaryFolder folder;
    const std::string journalPath = folder / "journal";
    const std::string errorPath = folder / "error";
    FileDescriptor journal{::socket(AF_UNIX, SOCK_DGRAM | SOCK_NONBLOCK | SOCK_CLOEXEC, 0)};

    void SetUp() override
    {
        sockaddr_un address{.sun_family = AF_UNIX, .sun_path = {}};
        journalPath.copy(address.sun_path, sizeof address.sun_path - 1);
        ASSERT_EQ(::bind(journal.get(), reinterpret_cast<const sockaddr*>(&address), sizeof address), 0);
    }

    void begin()
    {
        const FileDescriptor error(::open(errorPath.c_str(), O_WRONLY | O_CREAT | O_CLOEXEC, 0600));
        const FileDescriptor ours(::dup(STDERR_FILENO));
        ASSERT_GE(::dup2(error.get(), STDERR_FILENO), 0);
        const bool begun = korvo_host_log_begin(journalPath);
        ::dup2(ours.get(), STDERR_FILENO);
        ASSERT_TRUE(begun);
    }

    std::string errorText()
    {
        std::stringstream text;
        text << std::ifstream(errorPath).rdbuf();
        return text.str();
    }

    // The messages of the journal's entries.
    std::vector<std::string> journalLines()
    {
        std::vector<std::string> lines;
        std::array<char, 4096> entry;
        for (ssize_t size; (size = ::recv(journal.get(), entry.data(), entry.size(), 0)) > 0;) {
            const std::string_view text(entry.data(), static_cast<std::size_t>(size));
            const std::size_t message = text.find("\nMESSAGE=") + 9;
            lines.emplace_back(text.substr(message, text.size() - message - 1));
        }
        return lines;
    }
};

TEST_F(LogTest, WritesEachLineToTheJournalAndStandardError)
{
    korvo_host_log("too early\n");
    begin();
    errno = EXDEV;
    korvo_host_log("one\n\ntwo\n");
    EXPECT_EQ(errno, EXDEV);
    korvo_host_log("three\n");
    korvo_host_log_end();
    korvo_host_log("too late\n");
    EXPECT_EQ(errorText(), "one\n\ntwo\nthree\n");
    EXPECT_EQ(journalLines(), (std::vector<std::string>{"one", "two", "three"}));
}

TEST_F(LogTest, DropsWhatIsTooLong)
{
    const std::string longest = std::string(longestLogMessage - 1, 'a') + "\n";
    const std::string tooLongForTheJournal(longestLogMessage, 'b');
    begin();
    korvo_host_log(longest);
    korvo_host_log("x" + longest);
    korvo_host_log(tooLongForTheJournal);
    korvo_host_log("b\nnext\n");
    korvo_host_log_end();
    EXPECT_EQ(errorText(), longest + tooLongForTheJournal + "b\nnext\n");
    EXPECT_EQ(journalLines(), (std::vector<std::string>{std::string(longestLogMessage - 1, 'a'), "next"}));
}

TEST_F(LogTest, WritesNothingTwiceWhereStandardErrorIsTheJournal)
{
    std::ofstream(errorPath).flush();
    struct stat status;
    ASSERT_EQ(::stat(errorPath.c_str(), &status), 0);
    ::setenv("JOURNAL_STREAM", fmt::format("{}:{}", status.st_dev, status.st_ino).c_str(), 1);
    begin();
    korvo_host_log("once\n");
    korvo_host_log_end();
    ::unsetenv("JOURNAL_STREAM");
    EXPECT_EQ(errorText(), "once\n");
    EXPECT_TRUE(journalLines().empty());
}

TEST_F(LogTest, EndsThoughNobodyReadsStandardError)
{
    std::array<int, 2> ends{};
    ASSERT_EQ(::pipe2(ends.data(), O_CLOEXEC), 0);
    const FileDescriptor reading(ends[0]);
    const FileDescriptor writing(ends[1]);
    const FileDescriptor ours(::dup(STDERR_FILENO));
    ::dup2(writing.get(), STDERR_FILENO);
    EXPECT_TRUE(korvo_host_log_begin(journalPath));
    ::dup2(ours.get(), STDERR_FILENO);
    const std::string line = std::string(1000, 'x') + "\n";
    for (int count = 0; count < 200; ++count)
        korvo_host_log(line);
    korvo_host_log_end();
}

} // namespace
} // namespace korvo::host
