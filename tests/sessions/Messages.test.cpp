#include "tests/testing/RunningHost.h"

#include <gmock/gmock.h>

// What a person says reaches the agent once or not at all, whatever happens to the daemon in between.
namespace korvo {
namespace {

using ::testing::AnyOf;
using ::testing::HasSubstr;
using ::testing::Not;
using testing::LocalClient;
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

TEST(Messages, ArriveOnceWhereverTheDaemonIsKilled)
{
    constexpr std::string_view message = R"("op":"session.message","data":"Hi")";
    RunningHost host;
    host.serve();
    for (int passes = 0; passes < 6; ++passes) {
        ASSERT_THAT(host.startAcp(greeter()), HasSubstr(R"("ok":true)"));
        host.statusUntil(R"("idle")");
        const std::string command = fmt::format("killed-{}", passes);
        {
            // Each answer to others is a pass of the daemon's loop, in which the message comes a step further.
            LocalClient person(host.socket());
            LocalClient other(host.socket());
            person.send(fmt::format(R"({{"id":"1",{},"command_id":"{}","target":{}}})", message, command, host.target));
            for (int pass = 0; pass < passes; ++pass)
                other.call(R"({"id":"1","op":"stats"})");
            host.crash();
        }
        host.serve();
        const std::string again = host.tellAs(command, message);
        EXPECT_THAT(again, AnyOf(HasSubstr(R"("dispatched")"), HasSubstr(R"("uncertain")"))) << passes;
        if (again.contains("dispatched")) {
            host.activityUntil("Hello 1");
            host.statusUntil(R"("idle")");
            EXPECT_THAT(host.tell(message), HasSubstr(R"("dispatched")")) << passes;
            host.activityUntil("Hello 2");
        } else {
            EXPECT_THAT(host.tell(R"("op":"session.stop")"), HasSubstr(R"("ok":true)"));
            host.statusUntil(R"("ended")");
            EXPECT_THAT(host.history(), Not(HasSubstr("Hello 2"))) << passes;
        }
    }
}

} // namespace
} // namespace korvo
