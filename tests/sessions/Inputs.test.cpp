/*
 * Sends commands to a served host while a scripted agent plays the other side, so that a test
 * checks both the reply to the person and the line that the agent reads. In the scripts `<` is
 * what the agent waits for and `>` what it prints, so the commands must follow the order of the
 * script. Between them the tests wait until the status shows a request or a state, since a
 * decision on a request that hasn't come yet is refused. The last test sends from many clients at
 * once.
 */
#include "tests/testing/AgentScripts.h"
#include "tests/testing/RunningHost.h"

#include <gmock/gmock.h>

// All that people can say to an agent, as it arrives there: whole lines in order, and of what is refused nothing. The
// agents here end with a word about it when they read anything else than they expect.
namespace korvo {
namespace {

using ::testing::HasSubstr;
using testing::LocalClient;
using testing::memberOf;
using testing::RunningHost;

struct Said {
    std::string_view command;
    std::string_view members;
    std::string_view error = {}; // of one that is refused
};

void say(RunningHost& host, const Said& said)
{
    const std::string reply = host.tellAs(said.command, said.members);
    if (said.error.empty()) {
        EXPECT_THAT(reply, HasSubstr(R"("state":"dispatched")")) << said.members;
        return;
    }
    EXPECT_THAT(reply, HasSubstr(fmt::format(R"("error":"{}","not_dispatched":true)", said.error))) << said.members;
    // A refused command leaves no receipt, so an id may be given with an error only before it is
    // dispatched in the same test.
    EXPECT_THAT(host.ask(fmt::format(R"("op":"command.receipt","command_id":"{}")", said.command)),
                HasSubstr(R"("state":"not_found")"))
        << said.members;
}

TEST(Inputs, ReachClaudeCodeAsItsLines)
{
    RunningHost host;
    host.serve();
    const std::string program = host.project() + "/claude";
    // The script holds its JSON escapes as they are sent. Command ids come back in it: m1 as a
    // uuid, i1 as a request id, p1 behind `korvo-permission-`. The first message has an empty
    // session_id, as the agent names its session only in the init line after it; m2 carries
    // `native`.
    testing::putClaudeCode(program, R"(
        < {"type":"user","session_id":"","uuid":"m1","origin":{"kind":"human"},"parent_tool_use_id":null,"message":{"role":"user","content":"Say \"hi\"\nto\u0000all"}}
        > {"type":"system","subtype":"init","session_id":"native","cwd":"/","tools":[],"mcp_servers":[],"model":"m","permissionMode":"manual"}
        > {"type":"control_request","request_id":"r1","request":{"subtype":"can_use_tool","tool_name":"Bash","tool_use_id":"t1","input":{"command":"ls"}}}
        < {"type":"control_response","response":{"subtype":"success","request_id":"r1","response":{"behavior":"allow","updatedInput":{"command":"ls"}}}}
        > {"type":"control_request","request_id":"r2","request":{"subtype":"can_use_tool","tool_name":"Bash","tool_use_id":"t2","input":{"command":"rm -r /"}}}
        < {"type":"control_response","response":{"subtype":"success","request_id":"r2","response":{"behavior":"deny","message":"Not \"now\""}}}
        > {"type":"control_request","request_id":"r3","request":{"subtype":"can_use_tool","tool_name":"AskUserQuestion","tool_use_id":"t3","input":{"questions":[{"question":"Which?","header":"Which","multiSelect":false,"options":[{"label":"A","description":"a"},{"label":"B","description":"b"}]}]}}}
        < {"type":"control_response","response":{"subtype":"success","request_id":"r3","response":{"behavior":"allow","updatedInput":{"questions":[{"question":"Which?","header":"Which","multiSelect":false,"options":[{"label":"A","description":"a"},{"label":"B","description":"b"}]}],"answers":{"Which?":"Neither"}}}}}
        < {"type":"control_request","request_id":"i1","request":{"subtype":"interrupt"}}
        > {"type":"control_response","response":{"subtype":"success","request_id":"i1"}}
        > {"type":"result","subtype":"error_during_execution","session_id":"native","uuid":"e1","is_error":true}
        < {"type":"control_request","request_id":"korvo-permission-p1","request":{"subtype":"set_permission_mode","mode":"plan"}}
        > {"type":"control_response","response":{"subtype":"success","request_id":"korvo-permission-p1","response":{"mode":"plan"}}}
        < {"type":"user","session_id":"native","uuid":"m2","origin":{"kind":"human"},"parent_tool_use_id":null,"message":{"role":"user","content":"Thanks"}}
        > {"type":"result","subtype":"success","session_id":"native","uuid":"e2","is_error":false}
        )");
    ASSERT_THAT(host.start(fmt::format(R"("provider":"claude","executable":"{}","project":"{}")", program,
                                       host.project())),
                HasSubstr(R"("ok":true)"));

    // What is refused doesn't use up its id.
    const std::string tooLong = fmt::format(R"("op":"session.message","data":"{}")", std::string(65'536, 'x'));
    // These use the id of the message that follows them, and come while the agent waits for its
    // first line, so one that got through would break the script. r1 is unknown because the agent
    // asks it only after m1.
    const Said refusedAtRest[] = {
        {"m1", R"("op":"session.message","data":"")", "EmptyInput"},
        {"m1", tooLong, "InputLimit"},
        {"m1", R"("op":"session.approve")", "InvalidRequest"},
        {"m1", R"("op":"session.approve","provider_request_id":"r1")", "UnknownApproval"},
        {"m1", R"("op":"session.deny","provider_request_id":"r1","veto_only":true)", "NoVetoWindow"},
        {"m1", R"("op":"session.permission")", "InvalidRequest"},
        {"m1", R"("op":"session.permission","mode":"ask")", "UnsupportedPermissionMode"},
        {"m1", R"("op":"session.permission","mode":"manual")", "PermissionModeUnchanged"},
        {"m1", R"("op":"session.permission","mode":"bypassPermissions")", "PermissionModeStartOnly"},
        {"m1", R"("op":"session.configure","configuration":{"revision":"r"})", "UnsupportedACPConfiguration"},
        {"m1", R"("op":"session.unqueue","queued":"m0")", "QueuedTaskNotFound"},
        {"m1", R"("op":"attention.handled","attention_id":99)", "UnknownAttention"},
    };
    for (const Said& refused : refusedAtRest)
        say(host, refused);
    // The line break has to stay an escape on its way, or it would split the agent's line in two,
    // and the text mustn't end at the NUL.
    say(host, {"m1", R"("op":"session.message","data":"Say \"hi\"\nto\u0000all")"});

    // Until r1 is approved the turn runs and waits, which the four refusals below depend on.
    host.statusUntil(R"("r1")");
    say(host, {"x", R"("op":"session.message","data":"Now","deliver":"now")", "InputBusy"});
    say(host, {"x", R"("op":"session.permission","mode":"plan")", "PermissionSwitchTurnRunning"});
    say(host, {"x", R"("op":"session.answer","provider_request_id":"r1","data":"A")", "ApprovalNeedsDecision"});
    // The agent asked for `ls`, while this decision claims that `rm` was shown.
    say(host, {"x", R"("op":"session.approve","provider_request_id":"r1","surface":"outside","shown":"rm")",
               "OutsideDecisionChanged"});
    say(host, {"x", R"("op":"session.approve","provider_request_id":"r1")"});
    host.statusUntil(R"("r2")");
    say(host, {"y", R"("op":"session.deny","provider_request_id":"r1")", "ApprovalAlreadyHandled"});
    // r2 wants `rm -r /`, which a bare approval doesn't let through as it did `ls`; a denial needs
    // no confirmation.
    say(host, {"y", R"("op":"session.approve","provider_request_id":"r2")", "ConfirmationRequired"});
    say(host, {"y", R"("op":"session.deny","provider_request_id":"r2","data":"Not \"now\"")"});
    host.statusUntil(R"("r3")");
    say(host, {"z", R"("op":"session.approve","provider_request_id":"r3")", "QuestionNeedsAnswer"});
    say(host, {"z", R"("op":"session.answer","provider_request_id":"r3")", "InvalidInput"});
    // An answer needn't be one of the options A and B: it arrives as it is, under the text of its
    // question.
    say(host, {"z", R"("op":"session.answer","provider_request_id":"r3","data":"Neither")"});
    // The configuration doesn't show in what the agent reads, which is a bare interrupt.
    say(host, {"i1", R"("op":"session.interrupt","configuration":{"revision":"","acknowledge":"z"})"});
    // The mode can be switched only at rest; the same request was refused above while the turn
    // ran.
    host.statusUntil(R"("session_state":"idle")");
    say(host, {"p1", R"("op":"session.permission","mode":"plan")"});
    host.statusUntil(R"("permission_mode":{"mode":"plan")");
    say(host, {"m2", R"("op":"session.message","data":"Thanks")"});
    // The agent prints this result after it has read m2, the last line that it expects, so the
    // whole script has been followed.
    host.statusUntil(R"("idle_outcome":"finished")");
}

TEST(Inputs, ReachAcpAgentsAsTheirLines)
{
    RunningHost host;
    host.serve();
    const std::string settings =
        R"("configOptions":[{"id":"model","name":"Model","type":"select","currentValue":"small","options":[{"value":"small","name":"Small"},{"value":"large","name":"Large"}]},{"id":"web","name":"Web","type":"boolean","currentValue":false}])";
    std::string changed = settings;
    // Of the two settings only the model has this value. 22 is the length of the text replaced: 14
    // for the quoted name, 1 for the colon, 7 for the quoted value. With another number the JSON
    // would break.
    changed.replace(changed.find(R"("currentValue":"small")"), 22, R"("currentValue":"large")");
    // Goes through fmt: doubled braces become single ones, {0} is the settings at the start and
    // {1} those with the large model. `take` keeps the id of the line just read, which the reply
    // needs as `${id}`.
    const std::string script = fmt::format(R"(< "method":"initialize"
        take id id
        > {{"jsonrpc":"2.0","id":${{id}},"result":{{"protocolVersion":1,"agentCapabilities":{{"loadSession":true}}}}}}
        < "method":"session/new"
        take id id
        > {{"jsonrpc":"2.0","id":${{id}},"result":{{"sessionId":"native",{0}}}}}
        < {{"jsonrpc":"2.0","id":"korvo-config-s1","method":"session/set_config_option","params":{{"sessionId":"native","configId":"model","value":"large"}}}}
        > {{"jsonrpc":"2.0","id":"korvo-config-s1","result":{{{1}}}}}
        < {{"jsonrpc":"2.0","id":"korvo-prompt-m1","method":"session/prompt","params":{{"sessionId":"native","prompt":[{{"type":"text","text":"Say \"hi\""}}]}}}}
        > {{"jsonrpc":"2.0","id":7,"method":"session/request_permission","params":{{"sessionId":"native","toolCall":{{"toolCallId":"t1","title":"Look","kind":"execute","rawInput":{{"command":"ls"}}}},"options":[{{"optionId":"yes","name":"Yes","kind":"allow_once"}},{{"optionId":"no","name":"No","kind":"reject_once"}}]}}}}
        < {{"jsonrpc":"2.0","id":7,"result":{{"outcome":{{"outcome":"selected","optionId":"yes"}}}}}}
        > {{"jsonrpc":"2.0","id":"8","method":"session/request_permission","params":{{"sessionId":"native","toolCall":{{"toolCallId":"t2","title":"Look","kind":"execute","rawInput":{{"command":"ls"}}}},"options":[{{"optionId":"yes","name":"Yes","kind":"allow_once"}},{{"optionId":"no","name":"No","kind":"reject_once"}}]}}}}
        < {{"jsonrpc":"2.0","id":"8","result":{{"outcome":{{"outcome":"selected","optionId":"no"}},"_meta":{{"sh.quib.korvo/denialReason":"Why?"}}}}}}
        < {{"jsonrpc":"2.0","method":"session/cancel","params":{{"sessionId":"native"}}}}
        > {{"jsonrpc":"2.0","id":"korvo-prompt-m1","result":{{"stopReason":"cancelled"}}}}
        < {{"jsonrpc":"2.0","id":"korvo-prompt-m2","method":"session/prompt","params":{{"sessionId":"native","prompt":[{{"type":"text","text":"Thanks"}}]}}}}
        > {{"jsonrpc":"2.0","id":"korvo-prompt-m2","result":{{"stopReason":"end_turn"}}}})",
                                           settings, changed);
    ASSERT_THAT(host.startAcp(script), HasSubstr(R"("ok":true)"));

    // Kept as JSON with its quotes, and not read again after the change below.
    const std::string revision = memberOf(host.statusUntil(R"("revision")"), "revision");
    const auto configure = [&](std::string_view command, std::string_view change, std::string_view error = {}) {
        const std::string members =
            fmt::format(R"("op":"session.configure","configuration":{{"revision":{},{}}})", revision, change);
        say(host, {command, members, error});
    };
    configure("s1", R"("id":"model","kind":"select","value":"huge")", "ACPConfigurationChanged");
    configure("s1", R"("id":"web","kind":"boolean","value":"on")", "InvalidACPConfiguration");
    say(host, {"s1", R"("op":"session.permission","mode":"plan")", "UnsupportedPermissionMode"});
    configure("s1", R"("id":"model","kind":"select","value":"large")");
    host.statusUntil(R"("value":"large")");
    // Well-formed, but it brings the revision from before the model was changed.
    configure("s2", R"("id":"web","kind":"boolean","enabled":true)", "ACPConfigurationChanged");

    say(host, {"m1", R"("op":"session.message","data":"Say \"hi\"")"});
    // The prefix tells the kinds of JSON-RPC ids apart: the number 7 becomes n:7 and the string
    // "8" becomes s:8. The answer must carry the id in its own kind for the agent to match it.
    host.statusUntil(R"("n:7")");
    say(host, {"a1", R"("op":"session.approve","provider_request_id":"n:7")"});
    host.statusUntil(R"("s:8")");
    // Approving picked the option of the kind allow_once, denying picks reject_once. The reason
    // goes beside the outcome, in `_meta`.
    say(host, {"d1", R"("op":"session.deny","provider_request_id":"s:8","data":"Why?")"});
    say(host, {"i1", R"("op":"session.interrupt")"});
    // A cancel has no reply of its own: the turn ends when the agent answers the prompt m1 with
    // `cancelled`.
    host.statusUntil(R"("session_state":"idle")");
    say(host, {"m2", R"("op":"session.message","data":"Thanks")"});
    host.statusUntil(R"("idle_outcome":"finished")");
}

// Later than after three seconds they would only hear that it's "pending".
TEST(Inputs, OfManyAreAnsweredWhileAnotherAgentNeverStopsPrinting)
{
    constexpr int people = 16;
    RunningHost host;
    host.serve();
    // This turn never ends, so the host has output to read during everything that follows.
    ASSERT_THAT(host.startAcp(std::string(RunningHost::acpOpening()) + R"(
        < "method":"session/prompt"
        repeat forever
        > {"jsonrpc":"2.0","method":"session/update","params":{"sessionId":"native","update":{"sessionUpdate":"agent_message_chunk","content":{"type":"text","text":"word ${count} "}}}}
        end)",
                              R"(,"data":"Talk")"),
                HasSubstr(R"("ok":true)"));
    host.activityUntil("word ");

    const std::string program = host.project() + "/greeter";
    testing::putStandInAgent(program, testing::greeter());
    // Sends all the requests before it reads a reply, so that 16 wait at once; reading in the
    // first loop would serve them one by one. Replies are read per connection and so stay in the
    // order of the people, whoever was served first.
    const auto sendAll = [&](const auto& request) {
        std::vector<std::unique_ptr<LocalClient>> clients;
        for (int person = 0; person < people; ++person) {
            clients.push_back(std::make_unique<LocalClient>(host.socket()));
            clients.back()->send(request(person));
        }
        std::vector<std::string> replies;
        for (const auto& client : clients) {
            replies.push_back(client->receive()->payload);
            EXPECT_THAT(replies.back(), HasSubstr(R"("state":"dispatched")"));
        }
        return replies;
    };
    std::vector<std::string> sessions;
    for (const std::string& started : sendAll([&](int person) {
             return fmt::format(R"({{"id":"1","op":"session.start","command_id":"begin-{}","provider":"acp",)"
                                R"("executable":"{}","project":"{}"}})",
                                person, program, host.project());
         }))
        sessions.push_back(memberOf(started, "target"));
    // Relies on that order: person 3 writes to sessions[3], which begin-3 started.
    sendAll([&](int person) {
        return fmt::format(R"({{"id":"1","op":"session.message","command_id":"say-{0}","data":"Hi","target":{1}}})",
                           person, sessions[static_cast<std::size_t>(person)]);
    });
    // Dispatched means only that the message has left, so each session is also watched for the
    // greeter's answer.
    for (const std::string& session : sessions) {
        host.target = session;
        host.activityUntil("Hello 1");
    }
}

} // namespace
} // namespace korvo
