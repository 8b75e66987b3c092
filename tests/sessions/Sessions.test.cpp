#include "tests/testing/RunningHost.h"

#include <gmock/gmock.h>

// Sessions with agents, from their start to their end, over the real daemon's socket.
namespace korvo {
namespace {

using ::testing::HasSubstr;
using testing::RunningHost;

// Says "Hello N" to the prompt number N.
std::string greeter()
{
    return std::string(RunningHost::acpOpening()) + R"(repeat forever
        < "method":"session/prompt"
        take id id
        > {"jsonrpc":"2.0","method":"session/update","params":{"sessionId":"native","update":{"sessionUpdate":"agent_message_chunk","content":{"type":"text","text":"Hello ${count}"}}}}
        > {"jsonrpc":"2.0","id":${id},"result":{"stopReason":"end_turn"}}
        end)";
}

TEST(Sessions, TalkWithTheirAgent)
{
    RunningHost host;
    host.serve();
    EXPECT_THAT(host.startAcp(greeter(), R"(,"data":"Hi")"), HasSubstr(R"("ok":true)"));
    host.activityUntil("Hello 1");
    host.statusUntil(R"("session_state":"idle")");
    EXPECT_THAT(host.tell(R"("op":"session.message","data":"And again")"), HasSubstr(R"("state":"dispatched")"));
    host.activityUntil("Hello 2");
    EXPECT_THAT(host.tell(R"("op":"session.stop")"), HasSubstr(R"("ok":true)"));
    host.statusUntil(R"("stop_requested")");
}

} // namespace
} // namespace korvo
