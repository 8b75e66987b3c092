/*
 * Writes into one end of a pipe, drains the other, and checks how much is held, when the pace
 * becomes due and how the writer's end shows.
 */
#include "host/process/AgentOutput.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <unistd.h>

namespace korvo::host {
namespace {

constexpr std::int64_t later = 10'000'000'000;

class AgentOutputTest : public ::testing::Test {
protected:
    void SetUp() override
    {
        std::array<int, 2> ends{};
        ASSERT_EQ(::pipe2(ends.data(), O_CLOEXEC | O_NONBLOCK), 0);
        output.source = FileDescriptor(ends[0]);
        agent = FileDescriptor(ends[1]);
        ::fcntl(agent.get(), F_SETPIPE_SZ, 1 << 17);
        // More than 65,536, so that enough fits to count as much, and less than the 80,000 bytes
        // written below, so that the buffer fills up.
        output.buffer.resize(70'000);
    }

    FileDescriptor agent;
    AgentOutput output;
    OutputPace pace;
};

TEST_F(AgentOutputTest, IsDueAtOnceWhenWatchedOrMuch)
{
    EXPECT_FALSE(drainAgentOutputPipe(output, pace, later));
    writeAll(agent.get(), asBytes("little")).value();
    EXPECT_TRUE(drainAgentOutputPipe(output, pace, later));
    EXPECT_FALSE(pace.due);
    output.passedOn = later - 1;
    writeAll(agent.get(), asBytes("more")).value();
    EXPECT_TRUE(drainAgentOutputPipe(output, pace, later));
    EXPECT_EQ(pace.due, later);

    pace.due.reset();
    output.passedOn = 0;
    // The enlarged pipe takes all of this at once, though nobody reads meanwhile. 10 bytes are
    // held already, so 69,990 of these fit and the rest stays in the pipe.
    writeAll(agent.get(), ByteVector(80'000)).value();
    EXPECT_TRUE(drainAgentOutputPipe(output, pace, later));
    EXPECT_EQ(pace.due, later);
    EXPECT_EQ(output.held, 70'000u);
    EXPECT_EQ(pace.bytes, 70'000u);
}

TEST_F(AgentOutputTest, EndsWithTheAgentAndKeepsWhatItSaid)
{
    writeAll(agent.get(), asBytes("bye")).value();
    agent.reset();
    EXPECT_TRUE(drainAgentOutputPipe(output, pace, later));
    EXPECT_FALSE(output.source);
    EXPECT_EQ(output.held, 3u);
    EXPECT_FALSE(drainAgentOutputPipe(output, pace, later));
}

} // namespace
} // namespace korvo::host
