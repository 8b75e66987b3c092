/*
 * Checks over a real socket pair that a run of blank lines goes into one batch however far it
 * exceeds the limit of lines, and that an unfinished line stays out.
 */
#include "host/live/output/ProviderBatch.h"

#include "host/live/LiveSession.h"
#include "host/live/output/AgentOutputReader.h"

#include <gtest/gtest.h>
#include <sys/socket.h>
#include <unistd.h>

namespace korvo::host {
namespace {

TEST(ProviderBatch, HoldsAnyNumberOfBlankLines)
{
    std::array<int, 2> ends{};
    ASSERT_EQ(::socketpair(AF_UNIX, SOCK_STREAM, 0, ends.data()), 0);
    const FileDescriptor agent(ends[0]);
    LiveSession session;
    session.connection = FileDescriptor(ends[1]);
    session.output = std::make_unique<AgentOutputReader>();
    session.slot.agent = AgentState();

    std::string said;
    // Each round adds three bytes and two blank lines: 2000 lines, far more than `mostLines`, in
    // 3000 bytes, the size expected below without the begun line.
    for (int line = 0; line < 1000; ++line)
        said += "\n\r\n";
    said += R"({"type":)"; // more of it is to come
    ASSERT_EQ(::write(agent.get(), said.data(), said.size()), std::ssize(said));

    ProviderBatch batch;
    ASSERT_TRUE(readProviderBatch(session, batch, nullptr, 0));
    EXPECT_EQ(batch.size, 3000u);
    EXPECT_TRUE(batch.records.empty());
}

} // namespace
} // namespace korvo::host
