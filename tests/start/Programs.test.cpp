/*
 * Runs the built korvo-host as a separate process against a folder of scripted agent programs, and
 * checks what it reports of them over its local socket. The fixture writes the scripts before a
 * test body runs, starts the daemon with PATH and HOME set to that folder, and sends requests only
 * after the line that says it listens. What the scripts print is what the tests look for in the
 * replies, so the two have to change together. The last test leaves the daemon out and checks
 * schemas written by real Codex releases.
 */
#include "base/testing/Program.h"
#include "base/testing/StandInAgent.h"
#include "base/testing/TemporaryFolder.h"
#include "core/testing/LocalClient.h"
#include "host/view/testing/ProgramReaders.h"
#include "tests/testing/RunningHost.h"

#include <csignal>
#include <filesystem>
#include <fstream>
#include <gtest/gtest.h>
#include <poll.h>

// What the real daemon tells of the agent programs on this computer.
namespace korvo {
namespace {

using testing::LocalClient;

// The scripts and the state directory lie in two separate temporary folders, so nothing the daemon
// writes into its state can be mistaken for an agent program.
class Programs : public ::testing::Test {
protected:
    Programs()
    {
        // The lines before the first bracket play the conversation in which the daemon asks for
        // models; a section in brackets answers a run with that argument. The request_id in the
        // reply has to be the one that was asked with.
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
        // The id of model/list isn't fixed here: the script takes it from the request and puts it
        // into the reply, while that of the first request is spelled out.
        testing::putStandInAgent(programs / "codex",
                                 R"(< "id":"korvo-initialize-v1"
                                    > {"id":"korvo-initialize-v1","result":{}}
                                    < {"method":"initialized"}
                                    < "method":"model/list"
                                    take id id
                                    > {"id":${id},"result":{"data":[{"model":"c","displayName":"C","description":"",)"
                                 R"("supportedReasoningEfforts":[{"reasoningEffort":"low"}],)"
                                 R"("defaultReasoningEffort":"low","isDefault":true}],"nextCursor":null}}
                                    [--version]
                                    > codex-cli 0.165.0
                                    exit 0
                                    [login]
                                    exit 0)");
        putOpenCode();
        testing::putStandInAgent(programs / "kimi", "# this one never answers");
        // Without a --version section, the name and version can come only from the reply to
        // initialize, which is why the test looks for agent_name with this one.
        testing::putStandInAgent(programs / "goose",
                                 R"(< "method":"initialize"
                                    > {"jsonrpc":"2.0","id":"korvo-initialize-v1","result":{"protocolVersion":1,)"
                                 R"("agentInfo":{"name":"Goose","version":"1.2"}}})");
    }

    // As npm installs it, though its Node.js is another language.
    void putOpenCode()
    {
        namespace files = std::filesystem;
        // The real file lies deeper and PATH finds it through a link, so the catalogue has to name
        // the link's target: the test expects opencode-ai/bin/opencode, not opencode.
        const std::string launcher = programs / "opencode-ai/bin/opencode";
        files::create_directories(files::path(launcher).parent_path());
        files::create_symlink("/usr/bin/python3", programs / "node");
        // The script is read relative to the working directory, so the tests have to run from the
        // top of the source tree. The stream is a temporary that closes at the end of this
        // statement; the file is complete before it is made executable.
        std::ofstream(launcher) << "#!" << programs / "node\n"
                                << std::ifstream("tests/stand-in-agent/opencode.py").rdbuf();
        files::permissions(launcher, files::perms::owner_all);
        files::create_symlink(launcher, programs / "opencode");
    }

    // Further arguments go behind --state-dir. Returning only after the listening line matters,
    // because ask() connects straight away.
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

    // Takes the members without their braces and adds the id: "op":"hello" becomes
    // {"id":"1","op":"hello"}. A new client is made for every call, so nothing agreed in one
    // request carries over to the next.
    std::string ask(std::string_view members)
    {
        return LocalClient(state + "/host.sock").call(fmt::format(R"({{"id":"1",{}}})", members));
    }

    // The folders are declared before state because members are initialised in this order and
    // state is made from place.
    testing::TemporaryFolder place;
    testing::TemporaryFolder programs;
    const std::string state = place / "state";
};

TEST_F(Programs, AreToldWithTheirStateAndModels)
{
    const auto daemon = serve();
    // The member comes with its quotes, so substr skips one character and takes the 32 hex digits.
    // The replies below are checked against this identifier.
    const HostId own = HostId::fromHex(testing::memberOf(ask(R"("op":"hello")"), "host").substr(1, 32)).value();
    const std::string all = ask(R"("op":"host.catalog")");
    EXPECT_EQ(host::testing::faultOfCatalogue(all, own), "");
    for (const char* const name : {"claude", "codex", "opencode-ai/bin/opencode", "goose", "kimi"})
        EXPECT_TRUE(all.contains("\"executable\":\"" + (programs / name) + '"')) << name << ' ' << all;

    // A provider stands here once per fact. "2.1.303" is what the claude script prints before "
    // (Claude Code)", so the daemon has to cut the version out. No script was written for gemini,
    // hence "missing".
    const struct {
        std::string_view id;
        std::string_view part; // of the reply
    } installations[] = {
        {"claude", R"("version":"2.1.303")"}, {"claude", R"("state":"ready")"},
        {"codex", R"("version":"0.165.0")"},  {"codex", R"("state":"ready")"},
        {"opencode", R"("version":"1.18.34")"}, {"opencode", R"("state":"ready")"},
        {"goose", R"("agent_name":"Goose")"}, {"gemini", R"("state":"missing")"},
    };
    for (const auto& [id, part] : installations) {
        const std::string reply = ask(fmt::format(R"("op":"host.provider","provider":"{}")", id));
        EXPECT_EQ(host::testing::faultOfInstallation(reply, own, id), "") << reply;
        EXPECT_TRUE(reply.contains(part)) << reply;
    }
    // The pattern begins with the opening of the list, as in "models":[{"model":"c", so the model
    // has to come first and not just somewhere in the reply.
    for (const auto& [id, model] : {std::pair{"claude", "default"}, {"codex", "c"}, {"opencode", "m"}}) {
        const std::string reply = ask(fmt::format(R"("op":"host.models","name":"{}","path":"/")", id));
        EXPECT_EQ(host::testing::faultOfModels(reply, own, id, "/"), "") << reply;
        EXPECT_TRUE(reply.contains(fmt::format(R"("models":[{{"model":"{}")", model))) << reply;
    }
    EXPECT_TRUE(ask(R"("op":"host.models","name":"goose","path":"/")").contains("ModelCatalogUnsupported"));
    daemon->signal(SIGTERM);
    EXPECT_EQ(daemon->wait(), 0);
}

TEST_F(Programs, ThatHangKeepNobodyWaiting)
{
    const auto daemon = serve({"--provider-executable", "claude=" + (programs / "goose")});
    // A deque builds its clients in place and doesn't move them as it grows. They are kept until
    // the end of the test so that their connections stay open.
    std::deque<LocalClient> waiting; // one after the other, for 4 seconds each
    for (int index = 0; index < 5; ++index)
        waiting.emplace_back(state + "/host.sock").send(R"({"id":"1","op":"host.provider","name":"kimi"})");

    // The override gives claude the path of goose. The id and executable_name stay claude; only
    // executable changes.
    const std::string all = ask(R"("op":"host.catalog")");
    EXPECT_TRUE(all.contains(R"("id":"claude","provider":"claude","executable_name":"claude","arguments":[],)"
                             R"("executable":")" + (programs / "goose") + '"'))
        << all;
    // With a timeout of 0, poll looks without waiting. A result of 0 means that the last client
    // has no reply yet although the catalogue has already come.
    pollfd last{.fd = waiting.back().descriptor(), .events = POLLIN, .revents = 0};
    EXPECT_EQ(::poll(&last, 1, 0), 0);
    daemon->signal(SIGTERM);
    EXPECT_EQ(daemon->wait(), 0);
}

// With Codex itself, as tools/agent-programs installs it.
TEST_F(Programs, WriteSchemasThatPass)
{
    // The variable names a folder with one subfolder per release. Where it isn't set the test is
    // skipped, not failed.
    const char* const real = std::getenv("KORVO_AGENT_PROGRAMS");
    if (!real)
        GTEST_SKIP() << "no agent programs here";
    for (const char* const release : {"reviewed", "newer"}) {
        const std::string schemas = place / release;
        testing::Program codex({fmt::format("{}/{}/bin/codex", real, release), "app-server", "generate-json-schema",
                                "--out", schemas},
                               {.environment = {"HOME=" + place.path().string()}});
        // An assertion that ends the test, since the checks below would have nothing to read
        // without the schemas.
        ASSERT_EQ(codex.wait(), 0) << codex.errors();
        testing::Program check({testing::builtProgram("korvo-host"), "check-provider-schema", schemas});
        EXPECT_EQ(check.wait(), 0) << check.errors();
        // Taking one schema away has to turn the result from 0 to 1. Removing a file that isn't
        // there is no error, so if Codex stopped writing this one, the check would still exit with
        // 0 and the test would fail.
        std::filesystem::remove(schemas + "/ToolRequestUserInputResponse.json");
        testing::Program again({testing::builtProgram("korvo-host"), "check-provider-schema", schemas});
        EXPECT_EQ(again.wait(), 1);
    }
}

} // namespace
} // namespace korvo
