#include "tests/testing/AgentScripts.h"
#include "tests/testing/RunningHost.h"

#include <csignal>
#include <gmock/gmock.h>

// How sessions end, and that they go on.
namespace korvo {
namespace {

using ::testing::HasSubstr;
using ::testing::IsEmpty;
using testing::memberOf;
using testing::RunningHost;

// Ends the run in the middle of its first turn, while something else waits. The next run knows of both.
void expectItGoesOn(RunningHost& host, std::string_view more = {})
{
    // The first turn has to be open before anything else is sent. The scripts used here never
    // answer their first prompt, so the message below can't be delivered and is still waiting when
    // the stop comes.
    host.activityUntil("I work");
    EXPECT_THAT(host.tell(R"("op":"session.message","data":"And then rest")"), HasSubstr(R"("ok":true)"));
    EXPECT_THAT(host.tell(R"("op":"session.stop")"), HasSubstr(R"("ok":true)"));
    host.statusUntil(R"("session_state":"ended")");

    // What more holds is put right behind the operation, so it is either empty or begins with a
    // comma, as in ,"executable":"/x".
    const std::string resumed = host.tell(fmt::format(R"("op":"session.resume"{})", more));
    ASSERT_THAT(resumed, HasSubstr(R"("state":"dispatched")"));
    host.target = memberOf(resumed, "target");
    // The new run comes up idle and still shows the waiting message: it is kept, but not sent by
    // itself.
    EXPECT_THAT(host.statusUntil(R"("session_state":"idle")"), HasSubstr("And then rest"));
    EXPECT_THAT(host.tell(R"("op":"session.message","data":"Go on")"), HasSubstr(R"("state":"dispatched")"));
    // The resumed agent says this after a prompt, so it proves that "Go on" has arrived.
    host.activityUntil("Here I am again");
}

TEST(Endings, OfAgentsThatMisbehaveAreTold)
{
    struct Case {
        std::string_view script; // after a good beginning
        // Looked for in the status and again in the daemon's errors, there directly followed by
        // "observed_bytes". It therefore has to be one whole member without a comma.
        std::string_view endedBy;
        std::string_view told; // in its history
    };
    // Status 137 is 128 + 9, the shell's way to tell of a death by signal 9. The last two cases
    // both exit with 0: cut-off JSON still counts as a protocol error, while a whole message
    // counts as a plain exit and its text is kept.
    constexpr Case cases[] = {
        {"! out of luck\nexit 3", R"("ended_by":"exit_error")", "out of luck"},
        {"die 9", R"("ended_by":"signal")", R"("exit_status":137)"},
        {"hush", R"("ended_by":"provider_closed")", "protocol_closed"},
        {">- {\"jsonrpc\":\nexit 0", R"("ended_by":"provider_protocol")", "protocol_error"},
        {R"(>- {"jsonrpc":"2.0","method":"session/update","params":{"sessionId":"native","update":{"sessionUpdate":"agent_message_chunk","content":{"type":"text","text":"Bye"}}}})"
         "\nexit 0",
         R"("ended_by":"exited")", "Bye"},
    };
    // One host serves the cases in turn, so each later case also shows that the ending before it
    // did no lasting harm.
    RunningHost host;
    host.serve();
    for (const Case& wanted : cases) {
        // The scripts go in as arguments and not as part of the format, because their JSON is full
        // of braces.
        ASSERT_THAT(host.startAcp(fmt::format("{}<< \"session/prompt\"\n{}", RunningHost::acpOpening(), wanted.script),
                                  R"(,"data":"Go")"),
                    HasSubstr(R"("state":"dispatched")"));
        EXPECT_THAT(host.statusUntil(R"("session_state":"ended")"), HasSubstr(wanted.endedBy)) << wanted.script;
        EXPECT_THAT(host.history(), HasSubstr(wanted.told)) << wanted.script;
        // No two cases end the same way, so the report of an earlier one can't satisfy this wait.
        host.daemon().waitForError(fmt::format(R"({},"observed_bytes")", wanted.endedBy));
        EXPECT_THAT(host.agents(), IsEmpty()) << wanted.script;
    }
    EXPECT_THAT(host.ask(R"("op":"stats")"), HasSubstr(R"("running":0)"));
}

// An agent can stop its guardian, which then hears nothing.
TEST(Endings, OfTheHostItselfWaitForNoStoppedGuardian)
{
    RunningHost host;
    host.serve();
    ASSERT_THAT(host.startAcp(testing::greeter()), HasSubstr(R"("ok":true)"));
    host.statusUntil(R"("session_state":"idle")");
    // SIGSTOP can't be caught or ignored. The stopped process acts on no request to end, and yet
    // the host has to stop with 0 and leave no process behind.
    ASSERT_EQ(::kill(host.agents().at(0), SIGSTOP), 0);
    EXPECT_EQ(host.stop(), 0);
    EXPECT_THAT(host.agents(), IsEmpty());
}

TEST(Endings, OfAnAgentThatIsNotSignedInAreNoFault)
{
    RunningHost host;
    host.serve();
    // The agent answers "initialize" well and fails "session/new", so the start itself is answered
    // with the agent's own message.
    EXPECT_THAT(host.startAcp(R"(< "method":"initialize"
        take id id
        > {"jsonrpc":"2.0","id":${id},"result":{"protocolVersion":1,"agentCapabilities":{}}}
        < "method":"session/new"
        take id id
        > {"jsonrpc":"2.0","id":${id},"error":{"code":-32000,"message":"Authentication required"}}
        )"),
                HasSubstr("Authentication required"));
    host.statusUntil(R"("session_state":"ended")");
    const std::string history = host.history();
    EXPECT_THAT(history, HasSubstr(R"("name":"provider_refused","text":"Authentication required")"));
    // Searches from the exit status onwards, so that the notice checked above can't stand in for
    // the text that belongs to the ending.
    EXPECT_THAT(history.substr(history.find(R"("exit_status")")), HasSubstr(R"("text":"Authentication required")"));
}

TEST(Endings, InTheMiddleOfATurnBelongToItAndAreSettledByTheNextRun)
{
    RunningHost host;
    host.serve();
    ASSERT_THAT(host.startAcp(fmt::format("{}<< \"session/prompt\"\nexit 3", RunningHost::acpOpening()),
                              R"(,"data":"Go")"),
                HasSubstr(R"("state":"dispatched")"));
    host.statusUntil(R"("session_state":"ended")");
    const std::string history = host.history();
    const std::size_t exit = history.find(R"("exit_status":3)");
    // Takes the piece between the line break before the exit status and the exit status itself. A
    // turn_id in another record doesn't count.
    EXPECT_THAT(history.substr(history.rfind('\n', exit), exit - history.rfind('\n', exit)), HasSubstr(R"("turn_id":")"));
    EXPECT_THAT(host.ask(R"("op":"attention.list")"), HasSubstr(R"("kind":"failed")"));

    const std::string next = host.project() + "/next";
    testing::putStandInAgent(next, std::string(RunningHost::acpReopening()) + R"(<< "method":"session/prompt"
        take id id
        > {"jsonrpc":"2.0","id":${id},"result":{"stopReason":"end_turn"}}
        )");
    // Follows the new run by changing host.target. A failed ASSERT leaves just this lambda, not
    // the test.
    const auto resume = [&] {
        const std::string resumed = host.tell(fmt::format(R"("op":"session.resume","executable":"{}")", next));
        ASSERT_THAT(resumed, HasSubstr(R"("state":"dispatched")"));
        host.target = memberOf(resumed, "target");
        host.statusUntil(R"("session_state":"idle")");
    };
    resume();
    // Nobody has handled the "failed" notice; the resume alone has to clear it.
    host.askUntil(R"("op":"attention.list")", R"("attention":[])");

    // That a turn has finished stays to be read, and can be put aside whatever run it was in.
    EXPECT_THAT(host.tell(R"("op":"session.message","data":"Go on")"), HasSubstr(R"("state":"dispatched")"));
    std::string notice = host.askUntil(R"("op":"attention.list")", R"("kind":"finished")");
    // Cuts off what stands before the list, so that the "id" taken below is that of the notice.
    notice.erase(0, notice.find(R"("attention":[)"));
    EXPECT_THAT(host.tell(R"("op":"session.stop")"), HasSubstr(R"("ok":true)"));
    host.statusUntil(R"("session_state":"ended")");
    const std::string earlier = host.target;
    resume();
    // Handles the notice under the target of the run that has ended, while the next one is already
    // there.
    host.target = earlier;
    EXPECT_THAT(host.tell(fmt::format(R"("op":"attention.handled","attention_id":{})", memberOf(notice, "id"))),
                HasSubstr(R"("state":"dispatched")"));
    EXPECT_THAT(host.ask(R"("op":"attention.list")"), HasSubstr(R"("attention":[])"));
}

TEST(Endings, LeaveTheConversationOfAnAcpAgentToTheNextRun)
{
    // The doubled braces come out of the formatting as single ones. No result follows the text,
    // which keeps the turn open for expectItGoesOn.
    const auto says = [](std::string_view text) {
        return fmt::format(R"(<< "method":"session/prompt"
            > {{"jsonrpc":"2.0","method":"session/update","params":{{"sessionId":"native","update":{{"sessionUpdate":"agent_message_chunk","content":{{"type":"text","text":"{}"}}}}}}}})",
                           text);
    };
    RunningHost host;
    host.serve();
    ASSERT_THAT(host.startAcp(std::string(RunningHost::acpOpening()) + says("I work"), R"(,"data":"Work")"),
                HasSubstr(R"("ok":true)"));
    const std::string next = host.project() + "/next";
    testing::putStandInAgent(next, std::string(RunningHost::acpReopening()) + says("Here I am again"));
    expectItGoesOn(host, fmt::format(R"(,"executable":"{}")", next));
}

TEST(Endings, LeaveTheConversationOfClaudeCodeToTheNextRun)
{
    const auto says = [](std::string_view text) {
        return fmt::format(R"(> {{"type":"assistant","session_id":"native","uuid":"u","parent_tool_use_id":null,"message":{{"id":"m","type":"message","role":"assistant","model":"m","content":[{{"type":"text","text":"{}"}}]}}}})",
                           text);
    };
    RunningHost host;
    host.serve();
    const std::string program = host.project() + "/claude";
    // The same program serves both runs, so the resume names no other executable. The second
    // script waits for a user message with the session id that the first gave in its "init".
    testing::putClaudeCode(program,
                           "< \"type\":\"user\"\n"
                           R"(> {"type":"system","subtype":"init","session_id":"native","cwd":"/","tools":[],"mcp_servers":[],"model":"m","permissionMode":"manual"})"
                           "\n" + says("I work"),
                           "< \"type\":\"user\",\"session_id\":\"native\"\n" + says("Here I am again"));
    ASSERT_THAT(host.start(fmt::format(R"("provider":"claude","executable":"{}","project":"{}","data":"Work")", program,
                                       host.project())),
                HasSubstr(R"("ok":true)"));
    expectItGoesOn(host);
}

} // namespace
} // namespace korvo
