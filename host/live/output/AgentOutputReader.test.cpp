/*
 * Plays an agent and a daemon over the two ends of a socket pair and checks that the reader
 * neither loses nor doubles a byte. The helpers go through the reader's calls in the order it
 * needs and keep in `stored` what a commit would have written. A restart makes a new reader from
 * `stored` on the same socket, so what lies there unread outlasts the reader, as it does when a
 * daemon dies. Setting `stored` back first puts that death before the commit.
 */
#include "host/live/output/AgentOutputReader.h"

#include "base/FileDescriptor.h"

#include <gtest/gtest.h>
#include <sys/socket.h>
#include <unistd.h>

namespace korvo::host {
namespace {

class OutputTest : public ::testing::Test {
protected:
    OutputTest()
    {
        std::array<int, 2> ends{};
        // Non-blocking, as `sayUntilFull` has to come back when the socket is full; nobody else
        // runs here who could empty it.
        EXPECT_EQ(::socketpair(AF_UNIX, SOCK_STREAM | SOCK_NONBLOCK, 0, ends.data()), 0);
        agent = FileDescriptor(ends[0]);
        host = FileDescriptor(ends[1]);
    }

    void say(std::string_view text)
    {
        ASSERT_EQ(::write(agent.get(), text.data(), text.size()), static_cast<ssize_t>(text.size()));
    }

    // Whole lines as the daemon takes them, up to the moment of their commit, and what that stores.
    std::string readUpToCommit()
    {
        std::string read;
        // Offsets count from the first byte not yet taken, so they begin at 0 with each look.
        size = 0;
        reader.look(host.get(), seen);
        while (const auto line = reader.line(seen, size)) {
            read += line->isLost ? "(lost)" : line->tooLong ? fmt::format("({})", line->tooLong->size()) : line->text;
            read += "|";
            size += line->size;
        }
        // The announcement comes first, as the checkpoint has to carry the bit that belongs to it.
        reader.announce(host.get(), size);
        stored = reader.checkpoint();
        return read;
    }

    std::string readLines()
    {
        const std::string read = readUpToCommit();
        reader.take(host.get(), seen, size);
        return read;
    }

    // False when there is none to take.
    bool takePiece(std::int64_t now)
    {
        reader.look(host.get(), seen);
        // A piece may be taken only while no line has ended.
        EXPECT_FALSE(reader.line(seen, 0));
        if (!reader.takesPiece(seen, now))
            return false;
        // What is passed over leaves nothing to store, so it's taken without an announcement, and
        // `stored` stays as it was.
        if (!reader.passesOver()) {
            reader.announce(host.get(), seen.size());
            stored = reader.checkpoint(seen);
        }
        reader.takePiece(host.get(), seen);
        return true;
    }

    // As much of a long line as the agent can write before it has to wait.
    void sayUntilFull(std::size_t& left)
    {
        const std::string piece(4096, 'x');
        while (left > 0) {
            const ssize_t written = ::write(agent.get(), piece.data(), std::min(left, piece.size()));
            if (written <= 0)
                return;
            // A full socket may accept part of a piece, so only what was written counts.
            left -= static_cast<std::size_t>(written);
        }
    }

    void restart() { reader = AgentOutputReader(host.get(), stored); }

    FileDescriptor agent;
    FileDescriptor host;
    AgentOutputReader reader;
    AgentOutputReader::Checkpoint stored;
    std::string seen;
    std::size_t size = 0;
};

TEST_F(OutputTest, ReadsWholeLinesAndLeavesTheRest)
{
    say("one\ntwo\nthr");
    EXPECT_EQ(readLines(), "one|two|");
    EXPECT_EQ(readLines(), "");
    say("ee\n");
    EXPECT_EQ(readLines(), "three|");
    say("last");
    // With the agent's end closed, "last" counts as a line. It takes one more look, which finds
    // nothing, before the reader is done.
    agent.reset();
    EXPECT_EQ(readLines(), "last|") << "it has no end of its own";
    EXPECT_FALSE(reader.isDone());
    EXPECT_EQ(readLines(), "");
    EXPECT_TRUE(reader.isDone());
}

TEST_F(OutputTest, ADaemonThatDiesLosesAndDoublesNothing)
{
    say("one\ntwo\n");
    const auto before = stored;
    readUpToCommit();
    const auto committed = stored;

    // Before its commit nothing was stored.
    stored = before;
    restart();
    EXPECT_EQ(readUpToCommit(), "one|two|");

    // After it everything was, though it still lies on the socket, all or in part.
    stored = committed;
    say("three\n");
    std::array<char, 3> taken{};
    // Stands for a daemon that died while taking the 8 bytes of "one" and "two": 3 are gone, and
    // the 5 still there must not be read again.
    ASSERT_EQ(::recv(host.get(), taken.data(), taken.size(), 0), 3);
    restart();
    EXPECT_EQ(readLines(), "three|");

    // And so again, with nothing under way.
    restart();
    say("four\n");
    EXPECT_EQ(readUpToCommit(), "four|");
    restart();
    EXPECT_EQ(readLines(), "");
}

TEST_F(OutputTest, AFailedCommitGetsTheSameBytesAgain)
{
    say("one\n");
    readUpToCommit();
    // Only the 4 bytes of "one" come again, though "two" lies behind them by then; it follows with
    // the next read.
    reader.keepTogether(size);
    say("two\n");
    EXPECT_EQ(readLines(), "one|");
    EXPECT_EQ(readLines(), "two|");
}

TEST_F(OutputTest, TakesALineOffPieceByPieceThatTheSocketCanNotHold)
{
    // More than the socket holds at once, but below 1 MiB, so the whole text has to come out in
    // the end.
    std::size_t left = 600'000;
    int pieces = 0;
    for (sayUntilFull(left); left > 0; sayUntilFull(left), ++pieces) {
        // The first call finds the piece too new and sets the time that `pieceDue` gives; the
        // second comes at that time.
        EXPECT_FALSE(takePiece(0)) << "there may be more in a moment";
        ASSERT_TRUE(takePiece(reader.pieceDue().value()));
        restart(); // its beginning lasts
    }
    EXPECT_GT(pieces, 2);
    say("\nnext\n");
    EXPECT_EQ(readLines(), std::string(600'000, 'x') + "|next|");
    EXPECT_EQ(stored.begun, "");
}

TEST_F(OutputTest, WaitsABitForTheEndOfAShortLine)
{
    say("beg");
    EXPECT_FALSE(takePiece(1'000'000'000));
    ASSERT_TRUE(reader.pieceDue());
    // The time is inclusive: one nanosecond earlier nothing is taken, at the time itself the piece
    // is.
    EXPECT_FALSE(takePiece(*reader.pieceDue() - 1));
    EXPECT_TRUE(takePiece(*reader.pieceDue()));
    EXPECT_EQ(stored.begun, "beg");
    say("un\n");
    EXPECT_EQ(readLines(), "begun|");
}

// Of 3,000,000 bytes no more than 1,048,576 are ever stored. Without a restart the scanner counts
// to the end and gives the full size; a restart loses the scanner, so the line is told as lost.
TEST_F(OutputTest, FollowsALineThatIsTooLongToBeKept)
{
    for (const bool restarts : {false, true}) {
        std::size_t left = 3'000'000;
        for (sayUntilFull(left); left > 0; sayUntilFull(left)) {
            ASSERT_TRUE(takePiece(0) || takePiece(reader.pieceDue().value()));
            EXPECT_LE(stored.begun.size(), 1'048'576u);
            // By now more than 2,000,000 bytes are written, well beyond what is kept, so the
            // restart falls where only the scanner follows the line.
            if (restarts && left < 1'000'000)
                restart();
        }
        say("\nnext\n");
        EXPECT_EQ(readLines(), restarts ? "(lost)|next|" : "(3000000)|next|");
    }
}

} // namespace
} // namespace korvo::host
