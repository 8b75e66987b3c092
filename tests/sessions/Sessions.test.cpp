#include "tests/testing/AgentScripts.h"
#include "tests/testing/RunningHost.h"

#include <gmock/gmock.h>

// Sessions with agents, from their start to their end, over the real daemon's socket.
namespace korvo {
namespace {

using ::testing::HasSubstr;
using testing::greeter;
using testing::RunningHost;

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
