#include "host/platform/ErrorOutput.h"

#include <gtest/gtest.h>
#include <unistd.h>

namespace korvo::host {
namespace {

TEST(ErrorOutput, KeepsTheLastBytesOfAProgram)
{
    auto program = listenToErrors(7);
    ASSERT_TRUE(program);
    std::string said;
    for (int line = 0; said.size() < 200'000; ++line) // more than a pipe holds: somebody reads
        said += fmt::format("line {}\n", line);
    ASSERT_TRUE(writeAll(program->get(), asBytes(said)));
    program->reset();
    EXPECT_EQ(korvo_host_agent_stderr_take(7), said.substr(said.size() - 2048));
    EXPECT_EQ(korvo_host_agent_stderr_take(7), "");
}

TEST(ErrorOutput, GivesAsMuchAsIsWantedOfARunningProgram)
{
    FileDescriptor guardiansCopy;
    const auto program = listenToErrors(8, &guardiansCopy);
    ASSERT_TRUE(program && guardiansCopy);
    ASSERT_TRUE(writeAll(program->get(), asBytes("something is wrong")));
    EXPECT_EQ(korvo_host_agent_stderr_take(8, 5), "wrong");
}

TEST(ErrorOutput, ANewProgramStartsAfresh)
{
    const auto first = listenToErrors(9);
    const auto other = listenToErrors(10);
    ASSERT_TRUE(first && other);
    ASSERT_TRUE(writeAll(first->get(), asBytes("old")));
    const auto second = listenToErrors(9);
    ASSERT_TRUE(second);
    ASSERT_TRUE(writeAll(second->get(), asBytes("new")));
    EXPECT_EQ(korvo_host_agent_stderr_take(9), "new");
    EXPECT_EQ(korvo_host_agent_stderr_take(10), "");
    EXPECT_FALSE(listenToErrors(256));
}

} // namespace
} // namespace korvo::host
