#include "base/testing/Program.h"
#include "base/testing/StandInAgent.h"
#include "base/testing/TemporaryFolder.h"
#include "core/testing/LocalClient.h"

#include <csignal>
#include <gtest/gtest.h>
#include <poll.h>

// What the real daemon tells of the agent programs on this computer.
namespace korvo {
namespace {

using testing::LocalClient;

class Programs : public ::testing::Test {
protected:
    Programs()
    {
        testing::putStandInAgent(programs / "claude",
                                 R"(< "request_id":"korvo-models-init"
                                    > {"type":"control_response","response":{"subtype":"success",)"
                                 R"("request_id":"korvo-models-init","response":{"models":[{"value":"default",)"
                                 R"("displayName":"D","description":"d"}]}}}
                                    [--version]
                                    > 2.1.303 (Claude Code)
                                    exit 0
                                    [auth]
                                    exit 0)");
        testing::putStandInAgent(programs / "kimi", "# this one never answers");
        testing::putStandInAgent(programs / "goose",
                                 R"(< "method":"initialize"
                                    > {"jsonrpc":"2.0","id":"korvo-initialize-v1","result":{"protocolVersion":1,)"
                                 R"("agentInfo":{"name":"Goose","version":"1.2"}}})");
    }

    std::unique_ptr<testing::Program> serve(std::vector<std::string> more = {})
    {
        std::vector<std::string> command{testing::builtProgram("korvo-host"), "--state-dir", state};
        command.insert(command.end(), more.begin(), more.end());
        const std::string folder = programs.path();
        auto daemon = std::make_unique<testing::Program>(
            command, testing::ProgramSettings{.environment = {"LC_ALL=C", "HOME=" + folder, "PATH=" + folder}});
        daemon->waitForLine("listening on " + state);
        return daemon;
    }

    std::string ask(std::string_view members)
    {
        return LocalClient(state + "/host.sock").call(fmt::format(R"({{"id":"1",{}}})", members));
    }

    testing::TemporaryFolder place;
    testing::TemporaryFolder programs;
    const std::string state = place / "state";
};

TEST_F(Programs, AreToldWithTheirStateAndModels)
{
    const auto daemon = serve();
    const std::string all = ask(R"("op":"host.catalog")");
    for (const char* const name : {"claude", "goose", "kimi"})
        EXPECT_TRUE(all.contains("\"executable\":\"" + (programs / name) + '"')) << all;

    const struct {
        std::string_view request;
        std::string_view part; // of the reply
    } cases[] = {
        {R"("op":"host.provider","name":"claude")", R"("state":"ready")"},
        {R"("op":"host.provider","provider":"goose")", R"("agent_name":"Goose")"},
        {R"("op":"host.provider","name":"opencode")", R"("state":"missing")"},
        {R"("op":"host.models","name":"claude","path":"/")", R"("models":[{"model":"default","name":"D")"},
        {R"("op":"host.models","name":"goose","path":"/")", R"("error":"ModelCatalogUnsupported")"},
    };
    for (const auto& [request, part] : cases) {
        const std::string reply = ask(request);
        EXPECT_TRUE(reply.contains(part)) << reply;
    }
    daemon->signal(SIGTERM);
    EXPECT_EQ(daemon->wait(), 0);
}

TEST_F(Programs, ThatHangKeepNobodyWaiting)
{
    const auto daemon = serve({"--provider-executable", "claude=" + (programs / "goose")});
    std::deque<LocalClient> waiting; // one after the other, for 4 seconds each
    for (int index = 0; index < 5; ++index)
        waiting.emplace_back(state + "/host.sock").send(R"({"id":"1","op":"host.provider","name":"kimi"})");

    const std::string all = ask(R"("op":"host.catalog")");
    EXPECT_TRUE(all.contains(R"("id":"claude","provider":"claude","executable_name":"claude","arguments":[],)"
                             R"("executable":")" + (programs / "goose") + '"'))
        << all;
    pollfd last{.fd = waiting.back().descriptor(), .events = POLLIN, .revents = 0};
    EXPECT_EQ(::poll(&last, 1, 0), 0);
    daemon->signal(SIGTERM);
    EXPECT_EQ(daemon->wait(), 0);
}

} // namespace
} // namespace korvo
