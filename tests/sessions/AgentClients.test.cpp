#include "tests/testing/RunningHost.h"

#include <gmock/gmock.h>

// Agents that call their own host, and what it lets them do.
namespace korvo {
namespace {

using ::testing::HasSubstr;
using ::testing::Not;
using testing::LocalClient;
using testing::RunningHost;

// Plays these lines for each prompt, and then says this JSON text, by default what they left in `said`.
std::string speaker(std::string_view lines, std::string_view text = "${said}")
{
    return fmt::format(R"({}repeat forever
        < "method":"session/prompt"
        take prompt id
        {}
        > {{"jsonrpc":"2.0","method":"session/update","params":{{"sessionId":"native","update":{{"sessionUpdate":"agent_message_chunk","content":{{"type":"text","text":{}}}}}}}}}
        > {{"jsonrpc":"2.0","id":${{prompt}},"result":{{"stopReason":"end_turn"}}}}
        end)",
                       RunningHost::acpOpening(), lines, text);
}

constexpr std::string_view enter = R"(connect ${KORVO_AGENT_SOCKET}
        ask {"id":"a1","op":"hello","agent_token":"${KORVO_AGENT_TOKEN}"}
        take entered ok
)";

TEST(AgentClients, GetInWithTheirTokenAndSeeTheirOwnTreeAlone)
{
    RunningHost host;
    host.serve();
    host.startAcp(speaker("take said method"), R"(,"data":"Hi")");
    const std::string other = host.target;
    for (const std::string& way : {std::string(enter), fmt::format("connect {}\n", host.socket())}) {
        const std::string stop = fmt::format(
            R"({}ask {{"id":"a2","op":"session.stop","command_id":"agents","target":{}}}
            take said error)",
            way, other);
        host.startAcp(speaker(stop), R"(,"data":"Hi")");
        host.activityUntil("AgentOutOfTree");
    }
}

TEST(AgentClients, AreKnownWhateverTheyLeaveBehind)
{
    RunningHost host;
    host.serve();
    const std::string rename = R"(ask {"id":"r","op":"host.rename","command_id":"agents","name":"theirs"}
        take said error)";
    host.startAcp(speaker(fmt::format("leave\n{}{}", enter, rename)), R"(,"data":"Hi")");
    host.activityUntil("AgentPermissionDenied");
    host.startAcp(speaker(fmt::format("connect {}\n{}", host.socket(), rename)), R"(,"data":"Hi")");
    host.activityUntil("AgentPermissionDenied");
    EXPECT_THAT(host.ask(R"("op":"hello")"), Not(HasSubstr("theirs")));
}

TEST(AgentClients, GetNothingForTheTokenOfAnother)
{
    RunningHost host;
    host.serve();
    host.startAcp(speaker("", R"("token ${KORVO_AGENT_TOKEN}")"), R"(,"data":"Hi")");
    const std::string told = host.activityUntil("token ");
    const std::string stolen = told.substr(told.find("token ") + 6, 64);
    const std::string hello = fmt::format(R"({{"id":"a1","op":"hello","agent_token":"{}"}})", stolen);
    host.startAcp(speaker(fmt::format("connect ${{KORVO_AGENT_SOCKET}}\nask {}\ntake said error", hello)),
                  R"(,"data":"Hi")");
    host.activityUntil("AgentRefused");

    LocalClient person(host.socket());
    EXPECT_THAT(person.call(hello), HasSubstr(R"("error":"AgentRefused","not_dispatched":true)"));
    EXPECT_THAT(person.call(R"({"id":"s","op":"host.status"})"), HasSubstr("AgentRefused")) << "it is heard no more";
}

TEST(AgentClients, GetIntoTheNextDaemonWithTheSameToken)
{
    RunningHost host;
    host.serve();
    // The host's greeting names it; a refusal would end the agent.
    host.startAcp(speaker(fmt::format("{}take greeted host", enter), R"("entry ${count}")"), R"(,"data":"Hi")");
    host.activityUntil("entry 1");
    host.statusUntil(R"("session_state":"idle")");
    host.crash();
    host.serve();
    host.statusUntil(R"("session_state":"idle")");
    EXPECT_THAT(host.tell(R"("op":"session.message","data":"And now?")"), HasSubstr(R"("ok":true)"));
    host.activityUntil("entry 2");
}

} // namespace
} // namespace korvo
