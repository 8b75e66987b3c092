/*
 * Has scripted agents connect to the host that runs them and try what is not theirs to do. A
 * script keeps the host's answer under a name and speaks it in its own conversation, where
 * activityUntil waits for it, so the tests learn of a refusal through what the agent says. Other
 * clients stand for the person or for a process left over from an agent.
 */
#include "core/testing/ClientProcess.h"
#include "core/testing/ControlGroup.h"
#include "tests/testing/AgentScripts.h"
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
    // Doubled braces come out single, so the script gets ${prompt}. What is put in for the lines
    // and the text is not formatted again, and its ${...} stays as it is.
    return fmt::format(R"({}repeat forever
        < "method":"session/prompt"
        take prompt id
        {}
        > {{"jsonrpc":"2.0","method":"session/update","params":{{"sessionId":"native","update":{{"sessionUpdate":"agent_message_chunk","content":{{"type":"text","text":{}}}}}}}}}
        > {{"jsonrpc":"2.0","id":${{prompt}},"result":{{"stopReason":"end_turn"}}}}
        end)",
                       RunningHost::acpOpening(), lines, text);
}

// The braces are single because this is put into other scripts as a value and is never a format
// itself.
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
    // The agent comes in once with its token and once without, through the socket that a person
    // would use. It meets the same refusal, so leaving out the token gains it nothing.
    for (const std::string& way : {std::string(enter), fmt::format("connect {}\n", host.socket())}) {
        const std::string stop = fmt::format(
            R"({}ask {{"id":"a2","op":"session.stop","command_id":"agents","target":{}}}
            take said error)",
            way, other);
        host.startAcp(speaker(stop), R"(,"data":"Hi")");
        host.activityUntil("AgentOutOfTree");
    }
}

// One agent leaves first and then shows its token, the other connects without one. Both are known
// as agents and may not rename the host.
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
    // The refusals might still have had an effect, so the name is looked up as well.
    EXPECT_THAT(host.ask(R"("op":"hello")"), Not(HasSubstr("theirs")));
}

// A process of theirs can leave its parents and its login session, but not the control group.
TEST(AgentClients, AreNoOwnersForADaemonThatWasStartedElsewhere)
{
    const testing::ControlGroup group;
    RunningHost host;
    // This client exists before any agent does and stands for a process that an agent might have
    // left behind.
    testing::ClientProcess left(host.socket(), testing::ClientProcess::Session::own);
    if (!group.take(left.parent()) || !group.take(left.id()))
        GTEST_SKIP() << "no control groups can be made here";
    left.loseParent();
    const auto rename = [&](std::string_view command) {
        return left.call(
            fmt::format(R"({{"id":"r","op":"host.rename","command_id":"{}","name":"theirs"}})", command));
    };
    // The daemon runs outside the group for now, and no agent has run in the group, so the client
    // may still rename the host.
    host.serve();
    EXPECT_THAT(rename("before"), HasSubstr(R"("ok":true)")) << "no agent has run there";
    // Processes start in the control group of their parent, so the daemon has to move before it
    // starts the agent that is to run there.
    ASSERT_TRUE(group.take(host.daemon().id()));
    ASSERT_THAT(host.startAcp(testing::greeter()), HasSubstr(R"("ok":true)"));
    host.statusUntil(R"("session_state":"idle")");
    EXPECT_EQ(host.stop(), 0);
    // The new daemon is outside the group again. It must still refuse the client, because an agent
    // has run where the client is.
    host.serve();
    left.connect();
    EXPECT_THAT(rename("after"), HasSubstr(R"("ok":false)"));
}

TEST(AgentClients, GetNothingForTheTokenOfAnother)
{
    RunningHost host;
    host.serve();
    host.startAcp(speaker("", R"("token ${KORVO_AGENT_TOKEN}")"), R"(,"data":"Hi")");
    const std::string told = host.activityUntil("token ");
    // Skips the 6 characters of "token " and takes the 64 of the token itself.
    const std::string stolen = told.substr(told.find("token ") + 6, 64);
    const std::string hello = fmt::format(R"({{"id":"a1","op":"hello","agent_token":"{}"}})", stolen);
    // This agent uses its own socket with the token of the first one, and is refused although both
    // are agents of the same host.
    host.startAcp(speaker(fmt::format("connect ${{KORVO_AGENT_SOCKET}}\nask {}\ntake said error", hello)),
                  R"(,"data":"Hi")");
    host.activityUntil("AgentRefused");

    // The same token is of no use from outside either, and after the refusal this connection gets
    // no answer to an ordinary question.
    LocalClient person(host.socket());
    EXPECT_THAT(person.call(hello), HasSubstr(R"("error":"AgentRefused","not_dispatched":true)"));
    EXPECT_THAT(person.call(R"({"id":"s","op":"host.status"})"), HasSubstr("AgentRefused")) << "it is heard no more";
}

// Its session has asked the person, who has also left a message for later.
TEST(AgentClients, NeitherAnswerForThePersonNorTakeBackTheirWords)
{
    RunningHost host;
    host.serve();
    const auto say = [](std::string_view id, std::string_view text) {
        return fmt::format(R"(> {{"type":"assistant","uuid":"{0}","session_id":"native","message":{{"id":"{0}","role":"assistant","model":"m","content":[{{"type":"text","text":{1}}}]}}}})",
                           id, text);
    };
    const std::string script = fmt::format(R"(<< "type":"user"
        > {{"type":"control_request","request_id":"r1","request":{{"subtype":"can_use_tool","tool_name":"AskUserQuestion","tool_use_id":"t1","input":{{"questions":[{{"question":"Which?","header":"Which","multiSelect":false,"options":[{{"label":"A","description":"a"}},{{"label":"B","description":"b"}}]}}]}}}}}}
        {}ask {{"id":"a2","op":"command.receipt","command_id":"command-1"}}
        take own target
        ask {{"id":"a3","op":"session.answer","command_id":"mine","target":${{own}},"provider_request_id":"r1","data":"A"}}
        take said error
        {}
        < "answers":{{"Which?":"B"}}
        ask {{"id":"a4","op":"session.unqueue","command_id":"away","target":${{own}},"queued":"later"}}
        take said error
        > {{"type":"result","subtype":"success","session_id":"native","uuid":"e1","is_error":false}}
        < "content":"And later this"
        {}
        < never)",
                                           enter, say("u1", "${said}"), say("u2", R"("I heard")"));
    ASSERT_THAT(host.startClaude(script, R"(,"data":"Go")"), HasSubstr(R"("ok":true)"));
    host.activityUntil("AgentPermissionDenied");
    // The message has to be queued before the answer is given, since the answer sends the script
    // on to its attempt to remove it.
    EXPECT_THAT(host.tellAs("later", R"("op":"session.message","data":"And later this")"), HasSubstr(R"("ok":true)"));
    EXPECT_THAT(host.tell(R"("op":"session.answer","provider_request_id":"r1","data":"B")"), HasSubstr(R"("ok":true)"));
    host.activityUntil("I heard");
}

TEST(AgentClients, GetIntoTheNextDaemonWithTheSameToken)
{
    RunningHost host;
    host.serve();
    // The host's greeting names it; a refusal would end the agent.
    host.startAcp(speaker(fmt::format("{}take greeted host", enter), R"("entry ${count}")"), R"(,"data":"Hi")");
    host.activityUntil("entry 1");
    host.statusUntil(R"("session_state":"idle")");
    // The turn is over, so the crash falls between two prompts. The next prompt runs the lines of
    // `enter` again, this time against the new daemon.
    host.crash();
    host.serve();
    host.statusUntil(R"("session_state":"idle")");
    EXPECT_THAT(host.tell(R"("op":"session.message","data":"And now?")"), HasSubstr(R"("ok":true)"));
    host.activityUntil("entry 2");
}

} // namespace
} // namespace korvo
