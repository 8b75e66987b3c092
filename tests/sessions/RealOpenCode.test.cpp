/*
 * Runs the OpenCode program under a real daemon and answers its model requests from a local
 * ProviderApi, so a test decides what the model says and which tools it calls. The fixture writes
 * a configuration into a temporary home and starts the daemon with that home. Answers are queued
 * before the message that needs them, and the tests wait for a status or an activity of the
 * session before they act on it.
 */
#include "tests/testing/ProviderApi.h"
#include "tests/testing/ShownItems.h"

#include <filesystem>
#include <fstream>
#include <gmock/gmock.h>

// OpenCode itself in sessions of the real daemon. Only its provider is a stand-in. The release that the host was
// reviewed with can't be had from npm, so the one before it runs under its name.
namespace korvo {
namespace {

using ::testing::ElementsAre;
using ::testing::HasSubstr;
using testing::memberOf;
using testing::ProviderApi;
using testing::RunningHost;
using testing::TemporaryFolder;

class RealAgentOpenCode : public ::testing::Test {
protected:
    void SetUp() override
    {
        const char* const programs = std::getenv("KORVO_AGENT_PROGRAMS");
        // The skip returns from here and the test body isn't run, so nothing below has to cope
        // with a missing program.
        if (!programs)
            GTEST_SKIP() << "no agent programs here";
        real_ = std::filesystem::canonical(fmt::format("{}/opencode/bin/opencode", programs));
        // The script answers --version itself and otherwise becomes the real program. Only a start
        // through program() gets past the version check that way.
        testing::putStandInAgent(program(), fmt::format("become {}\n[--version]\n> 1.18.34\n", real_));
        std::filesystem::create_directories(home_ / ".config/opencode");
        // A title would be one more request to the model, for which no answer is queued, so that
        // agent is disabled.
        std::ofstream(home_ / ".config/opencode/opencode.json") << fmt::format(
            R"({{"autoupdate":false,"share":"disabled","model":"test/stand-in","small_model":"test/stand-in",)"
            R"("agent":{{"title":{{"disable":true}}}},"enabled_providers":["test"],"provider":{{"test":{{)"
            R"("npm":"@ai-sdk/anthropic","name":"Test","options":{{"baseURL":"{}/v1","apiKey":"none"}},)"
            R"("models":{{"stand-in":{{"name":"Stand-in","tool_call":true,"limit":{{"context":100000,"output":1000}}}}}}}}}}}})",
            api_.address());
        host_.serve({}, {"HOME=" + home_.path().string()});
    }

    std::string program() const { return home_ / "opencode"; }

    std::string start(const std::string& program)
    {
        return host_.start(
            fmt::format(R"("provider":"opencode","executable":"{}","project":"{}")", program, host_.project()));
    }

    // The words go into the JSON as they are, so they must hold no quotes or backslashes.
    void say(std::string_view words)
    {
        host_.statusUntil(R"("session_state":"idle")");
        EXPECT_THAT(host_.tell(fmt::format(R"("op":"session.message","data":"{}")", words)),
                    HasSubstr(R"("state":"dispatched")"));
    }

    std::vector<std::string> shown()
    {
        host_.statusUntil(R"("session_state":"idle")");
        return testing::shownItems(host_);
    }

    // Members are destroyed in reverse order: the daemon goes first, while the provider and the
    // home still exist.
    const TemporaryFolder home_;
    std::string real_;
    ProviderApi api_;
    RunningHost host_;
};

TEST_F(RealAgentOpenCode, TalksAndAsksBeforeItActs)
{
    EXPECT_THAT(start(program()), HasSubstr(R"("ok":true)"));
    // One message takes two answers: the first calls the tool, and the second meets the request
    // that brings the tool's result.
    api_.answer({ProviderApi::says("I make it."),
                 ProviderApi::uses("bash", R"({"command":"touch made.txt","description":"Make it"})")});
    api_.answer({ProviderApi::says("It is made.")});
    say("Make a file");
    const std::string asked = host_.statusUntil(R"("waiting_input":{)");
    EXPECT_THAT(host_.tell(fmt::format(R"("op":"session.approve","provider_request_id":{})",
                                       memberOf(memberOf(asked, "waiting_input"), "id"))),
                HasSubstr(R"("state":"dispatched")"));
    host_.activityUntil("It is made.");
    EXPECT_TRUE(std::filesystem::exists(host_.project() + "/made.txt"));

    // This answer is begun but not ended, so the turn still runs when the interrupt comes.
    api_.beginAnswer("On and on");
    say("Tell me everything");
    host_.activityUntil("On and on");
    EXPECT_THAT(host_.tell(R"("op":"session.interrupt")"), HasSubstr(R"("ok":true)"));
    EXPECT_THAT(shown(), ElementsAre("user: Make a file", "assistant: I make it.", "bash completed", "approval approved",
                                     "assistant: It is made.", "user: Tell me everything", "assistant: On and on"));

    host_.tell(R"("op":"session.stop")");
    host_.statusUntil(R"("session_state":"ended")");
    // The resumed session is addressed by the target in this reply, and the helpers use
    // host_.target, so it has to be replaced before the next message.
    host_.target = memberOf(host_.tell(R"("op":"session.resume")"), "target");
    api_.answer({ProviderApi::says("I remember.")});
    say("Do you remember?");
    host_.activityUntil("I remember.");
    // The earlier answer in the newest request shows that OpenCode took up the old conversation
    // and not an empty one.
    EXPECT_THAT(api_.lastQuestion(), HasSubstr("It is made."));
}

TEST_F(RealAgentOpenCode, IsRefusedUnderItsOwnVersion)
{
    EXPECT_THAT(host_.ask(fmt::format(R"("op":"session.start","command_id":"c","provider":"opencode","executable":"{}",)"
                                      R"("project":"{}")",
                                      real_, host_.project())),
                HasSubstr("ProviderVersionOlder"));
}

} // namespace
} // namespace korvo
