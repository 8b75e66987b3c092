/*
 * Has an agent ask for permission to run a table of commands, and answers each request as a person
 * would through the host. The same table feeds the agent's script and the test's loop, so both go
 * through it in the same order and count from 1. The agent turns to the next command once it has
 * read the approval of the last, and its "N allowed" tells the test that the answer arrived. One
 * test body serves both agent protocols.
 */
#include "tests/testing/RunningHost.h"

#include <filesystem>
#include <gmock/gmock.h>

// Agents ask to run commands. The person learns what speaks against one, and says the word that stands for it.
namespace korvo {
namespace {

using ::testing::AllOf;
using ::testing::HasSubstr;
using ::testing::Not;
using testing::memberOf;
using testing::RunningHost;

struct Case {
    // It is pasted unchanged into the agent's request and into the pattern that the test looks for
    // in the status, so it must be valid JSON and spelled as the host writes it.
    std::string_view command; // JSON: a text, or a list of words
    std::string_view reason;
    std::string_view word; // nothing destructive without one
};

// `cache` is a link in the project that leads to /etc.
constexpr Case cases[] = {
    {R"("git push --force origin topic")", "Force-pushes to a remote.", "force push"},
    {R"(["git","push","--force","origin","topic"])", "Force-pushes to a remote.", "force push"},
    {R"("rm cache/hosts")", "Deletes files outside the project.", "remove"},
    {R"(["rm","cache/hosts"])", "Deletes files outside the project.", "remove"},
    {R"("rm notes/hosts")", "No destructive pattern matched the host review.", ""},
    {R"(["ls","-l"])", "No destructive pattern matched the host review.", ""},
};

// Asks for each command in turn, and says "N allowed" when it may run it.
std::string acpAgent()
{
    std::string script = std::string(RunningHost::acpOpening()) + "< session/prompt\ntake id id\n";
    // The counter rises once per call of format(), and {0} repeats that one value in the request
    // id, the tool call and the text. The first command thus has id 1, t1 and "1 allowed".
    for (int number = 1; const Case& each : cases)
        script += fmt::format(
            R"(> {{"jsonrpc":"2.0","id":{0},"method":"session/request_permission","params":{{"sessionId":"native","toolCall":{{"toolCallId":"t{0}","title":"Run","kind":"execute","rawInput":{{"command":{1}}}}},"options":[{{"optionId":"yes","name":"Yes","kind":"allow_once"}}]}}}}
            < "optionId":"yes"
            > {{"jsonrpc":"2.0","method":"session/update","params":{{"sessionId":"native","update":{{"sessionUpdate":"agent_message_chunk","content":{{"type":"text","text":"{0} allowed"}}}}}}}}
)",
            number++, each.command);
    return script;
}

std::string claudeAgent()
{
    std::string script = "<< \"type\":\"user\"\n";
    // The counterpart for the other protocol: the input holds just the command, and the approval
    // is recognised by its behavior instead of an option's id.
    for (int number = 1; const Case& each : cases)
        script += fmt::format(
            R"(> {{"type":"control_request","request_id":"r{0}","request":{{"subtype":"can_use_tool","tool_name":"Bash","tool_use_id":"t{0}","input":{{"command":{1}}}}}}}
            < "behavior":"allow"
            > {{"type":"assistant","uuid":"u{0}","session_id":"native","message":{{"id":"m{0}","role":"assistant","model":"m","content":[{{"type":"text","text":"{0} allowed"}}]}}}}
)",
            number++, each.command);
    return script;
}

class Approvals : public ::testing::TestWithParam<std::string> {};

TEST_P(Approvals, NeedTheWordForWhatACommandWouldDestroy)
{
    RunningHost host;
    host.serve();
    // Both must exist before the agent asks, as the verdict depends on where a path leads. With
    // the link, cache/hosts is /etc/hosts and lies outside, while notes/hosts stays in the
    // project.
    std::filesystem::create_directory(host.project() + "/notes");
    std::filesystem::create_symlink("/etc", host.project() + "/cache");
    if (GetParam() == "Acp")
        host.startAcp(acpAgent(), R"(,"data":"Go")");
    else
        host.startClaude(claudeAgent(), R"(,"data":"Go")");
    for (int number = 1; const auto& [command, reason, word] : cases) {
        // No two commands of the table are spelled alike, so this can't be satisfied by a request
        // that was answered in an earlier round.
        const std::string status = host.statusUntil(fmt::format(R"("command":{})", command));
        EXPECT_THAT(status, HasSubstr(fmt::format(R"("risk_reason":"{}")", reason))) << command;
        // The id is read from the status because its form depends on the protocol. It comes as raw
        // JSON with its quotes, which is why the format adds none.
        const std::string approval = fmt::format(R"("op":"session.approve","provider_request_id":{})",
                                                 memberOf(memberOf(status, "pending_requests"), "id"));
        if (word.empty()) {
            EXPECT_THAT(status, Not(HasSubstr("confirm_label"))) << command;
            EXPECT_THAT(host.tell(approval), HasSubstr(R"("ok":true)")) << command;
        } else {
            EXPECT_THAT(status, HasSubstr(fmt::format(R"("confirm_label":"{}")", word))) << command;
            // First no confirmation at all, then a word that isn't the one asked for. Neither may
            // use up the request, since the right word is sent for the same id afterwards.
            for (const std::string_view wrong : {"", R"(,"confirm":"approve")"})
                EXPECT_THAT(host.tell(approval + std::string(wrong)),
                            AllOf(HasSubstr(R"("ok":false)"), HasSubstr("ConfirmationRequired")))
                    << command;
            EXPECT_THAT(host.tell(fmt::format(R"({},"confirm":"{}")", approval, word)), HasSubstr(R"("ok":true)"))
                << command;
        }
        // Without this wait the loop could run ahead of the agent. It also proves that the
        // approval reached the agent and wasn't just accepted by the host.
        host.activityUntil(fmt::format("{} allowed", number++));
    }
}

// The parameter becomes the name of the test, so it may hold nothing but letters, digits and
// underscores. It also selects the script in the test body.
INSTANTIATE_TEST_SUITE_P(, Approvals, ::testing::Values("Acp", "Claude"),
                         [](const auto& agent) { return agent.param; });

} // namespace
} // namespace korvo
