/*
 * Plays scripted sessions with the real Codex program: the model's answers come from api_, while
 * the daemon, the approvals and the commands are real. A test lays out answers, sends a message,
 * decides on what the agent asks and compares the items shown. Together the tests cover approval
 * and denial, a sub-agent whose items stand below its parent's call, and an agent that carries on
 * through crashes of the daemon.
 */
#include "tests/testing/ProviderApi.h"
#include "tests/testing/ShownItems.h"

#include <filesystem>
#include <fstream>
#include <gmock/gmock.h>

// Codex itself in sessions of the real daemon. Only its provider is a stand-in, which it finds in the configuration of a
// home made for the test. KORVO_AGENT_PROGRAMS names the folder that tools/agent-programs fills.
namespace korvo {
namespace {

using ::testing::ElementsAre;
using ::testing::HasSubstr;
using ::testing::StartsWith;
using ::testing::UnorderedElementsAre;
using testing::memberOf;
using testing::ProviderApi;
using testing::RunningHost;
using testing::TemporaryFolder;

class RealAgentCodex : public ::testing::TestWithParam<std::string> {
protected:
    void SetUp() override
    {
        const char* const programs = std::getenv("KORVO_AGENT_PROGRAMS");
        if (!programs)
            GTEST_SKIP() << "no agent programs here";
        program_ = std::filesystem::canonical(fmt::format("{}/{}/bin/codex", programs, GetParam()));
        std::filesystem::create_directory(home_ / ".codex");
        // Both retry counts are 0, so a failed request is not repeated and cannot use up the
        // answer meant for the next one. The wire_api has to agree with the dialect that api_ is
        // made with.
        std::ofstream(home_ / ".codex/config.toml") << fmt::format("model = \"stand-in\"\n"
                                                                   "model_provider = \"test\"\n"
                                                                   "[model_providers.test]\n"
                                                                   "name = \"test\"\n"
                                                                   "base_url = \"{}/v1\"\n"
                                                                   "wire_api = \"responses\"\n"
                                                                   "request_max_retries = 0\n"
                                                                   "stream_max_retries = 0\n",
                                                                   api_.address());
        serve();
        // With "untrusted" Codex asks before it runs a command such as touch, and decide() waits
        // for just that question.
        ASSERT_THAT(host_.start(fmt::format(R"("provider":"codex","executable":"{}","project":"{}",)"
                                            R"("settings":{{"permission":"untrusted:workspace-write"}})",
                                            program_, host_.project())),
                    HasSubstr(R"("ok":true)"));
    }

    void serve() { host_.serve({}, {"HOME=" + home_.path().string()}); }

    void say(std::string_view words)
    {
        host_.statusUntil(R"("session_state":"idle")");
        EXPECT_THAT(host_.tell(fmt::format(R"("op":"session.message","data":"{}")", words)),
                    HasSubstr(R"("state":"dispatched")"));
    }

    // Of what the agent asks: R"("op":"session.approve")".
    void decide(std::string_view members)
    {
        const std::string status = host_.statusUntil(R"("waiting_input":{)");
        // Stays in JSON form, with the quotes of a string, so it can be put into the command
        // unchanged.
        const std::string request = memberOf(memberOf(status, "waiting_input"), "id");
        EXPECT_THAT(host_.tell(fmt::format(R"({},"provider_request_id":{})", members, request)),
                    HasSubstr(R"("state":"dispatched")"));
    }

    std::vector<std::string> shown()
    {
        host_.statusUntil(R"("session_state":"idle")");
        return testing::shownItems(host_);
    }

    static ProviderApi::Block runs(std::string_view input) { return ProviderApi::uses("exec_command", input); }

    const TemporaryFolder home_;
    std::string program_;
    ProviderApi api_{ProviderApi::Dialect::Responses};
    // Declared last and so destroyed first: the daemon goes before the provider and the home that
    // its agent uses.
    RunningHost host_;
};

TEST_P(RealAgentCodex, TalksAndAsksBeforeItActs)
{
    api_.answer({ProviderApi::thinks("A guest."), ProviderApi::says("Hello there.")});
    say("Hi");
    host_.activityUntil("Hello there.");

    api_.answer({ProviderApi::says("I make it."), runs(R"({"cmd":"touch made.txt"})")});
    api_.answer({ProviderApi::says("It is made.")});
    say("Make a file");
    // An approval of a command goes with this confirm text, while the denial below does without
    // it.
    decide(R"("op":"session.approve","confirm":"run command")");
    host_.activityUntil("It is made.");
    EXPECT_TRUE(std::filesystem::exists(host_.project() + "/made.txt"));

    // A denial does not end the turn: the agent learns of it and asks the provider again, which
    // takes the second answer.
    api_.answer({runs(R"({"cmd":"touch other.txt"})")});
    api_.answer({ProviderApi::says("Then not.")});
    say("Make another");
    decide(R"("op":"session.deny")");
    host_.activityUntil("Then not.");
    EXPECT_FALSE(std::filesystem::exists(host_.project() + "/other.txt"));

    api_.beginAnswer("On and on");
    say("Tell me everything");
    // The activity carries the text in pieces. This is the last piece of "On and on", after "On
    // a", so the whole text has arrived before the interrupt.
    host_.activityUntil(R"("text":"nd on")");
    EXPECT_THAT(host_.tell(R"("op":"session.interrupt")"), HasSubstr(R"("ok":true)"));

    EXPECT_THAT(shown(),
                ElementsAre("user: Hi", "thought: A guest.", "assistant: Hello there.", "user: Make a file",
                            "assistant: I make it.", "/bin/bash -lc 'touch made.txt' completed", "approval approved",
                            "assistant: It is made.", "user: Make another", "/bin/bash -lc 'touch other.txt' denied",
                            "approval denied", "assistant: Then not.", "user: Tell me everything",
                            "assistant: On and on"));
}

// Both ask to make the file, in whichever order.
TEST_P(RealAgentCodex, ShowsASubAgentBelowItsCall)
{
    api_.answer({ProviderApi::uses("multi_agent_v1.spawn_agent", R"({"message":"Make the file"})")});
    // Parent and sub-agent get the same answer, so it does not matter which of them asks the
    // provider first.
    for (int agent = 0; agent < 2; ++agent)
        api_.answer({runs(R"({"cmd":"touch made.txt"})")});
    say("Have a file made");
    // The interrupt waits for this request, because both approvals have to be open if both are to
    // end as withdrawn.
    host_.activityUntil(R"("request_id":"n:1")");
    EXPECT_THAT(host_.tell(R"("op":"session.interrupt")"), HasSubstr(R"("ok":true)"));
    host_.activityUntil(R"("name":"subAgentTurn","text":"interrupted")");
    const std::string command = "/bin/bash -lc 'touch made.txt' "; // how it ended is told differently by each release
    // Two leading spaces mark what belongs to the sub-agent. The items of both may mix, so their
    // order is left open.
    EXPECT_THAT(shown(), UnorderedElementsAre("user: Have a file made", "spawnAgent completed", StartsWith(command),
                                              "approval withdrawn", StartsWith("  " + command), "  approval withdrawn"));
}

TEST_P(RealAgentCodex, GoesOnWhileNoDaemonRuns)
{
    api_.answer({runs(R"({"cmd":"touch made.txt"})")});
    say("Make a file");
    host_.statusUntil(R"("waiting_input":{)");
    // The question outlives the daemon: the approval given after the restart still reaches the
    // agent that asked.
    host_.crash();
    serve();
    decide(R"("op":"session.approve","confirm":"run command")");
    host_.statusUntil(R"("running")");
    host_.crash();
    // Given only after the crash, so the earlier daemon cannot have seen these words and the new
    // one has to pick them up.
    api_.answer({ProviderApi::says("Made while nobody listened.")});
    serve();
    host_.activityUntil("Made while nobody listened.");
    EXPECT_THAT(shown(), ElementsAre("user: Make a file", "/bin/bash -lc 'touch made.txt' completed",
                                     "approval approved", "assistant: Made while nobody listened."));

    host_.tell(R"("op":"session.stop")");
    host_.statusUntil(R"("session_state":"ended")");
    // From here commands and shown() go to the resumed session. That the agent kept the old
    // conversation is seen in its next request to the provider.
    host_.target = memberOf(host_.tell(R"("op":"session.resume")"), "target");
    api_.answer({ProviderApi::says("I remember.")});
    say("Do you remember?");
    host_.activityUntil("I remember.");
    EXPECT_THAT(api_.lastQuestion(), HasSubstr("Made while nobody listened."));
}

// The values name folders, as SetUp() builds the program's path from them. The lambda puts them
// into the test names in place of numbers.
INSTANTIATE_TEST_SUITE_P(Releases, RealAgentCodex, ::testing::Values("reviewed", "newer"),
                         [](const auto& release) { return release.param; });

} // namespace
} // namespace korvo
