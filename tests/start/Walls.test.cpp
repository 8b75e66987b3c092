/*
 * Starts korvo-host with different settings for walling agents in, and checks the sockets it
 * offers, its refusals and its advice when walls can't be had. Some tests run it inside another
 * program that takes a means away from it: the right to open sockets, or a working bubblewrap. The
 * daemon is then judged by its replies, its exit status and what is left in the state directory.
 */
#include "base/testing/Program.h"
#include "base/testing/TemporaryFolder.h"
#include "core/testing/LocalClient.h"
#include "tests/testing/AgentScripts.h"

#include <csignal>
#include <gmock/gmock.h>

// The daemon when its agents are to be walled in.
namespace korvo {
namespace {

namespace fs = std::filesystem;
using ::testing::HasSubstr;
using testing::LocalClient;
using testing::Program;

class Walls : public ::testing::Test {
protected:
    // The words in command come first and korvo-host behind them, so a wrapper given there runs
    // the daemon; left empty, the daemon runs directly. The project folder leads PATH, so a
    // program put there is found before an installed one.
    std::unique_ptr<Program> start(const std::string& confinement, std::vector<std::string> command = {})
    {
        command.insert(command.end(), {testing::builtProgram("korvo-host"), "--state-dir", state, "--session-confinement",
                                       confinement});
        const std::string path = fmt::format("PATH={}:/usr/bin:/bin", project);
        return std::make_unique<Program>(std::move(command), testing::ProgramSettings{.environment = {"LC_ALL=C", path}});
    }

    testing::TemporaryFolder place;
    const std::string state = place / "state";
    const std::string project = place / "project";
};

TEST_F(Walls, HaveASocketForAgentsInAFolderOfItsOwn)
{
    const auto ask = [&](const char* socket) {
        return LocalClient(state + socket).call(R"({"id":"1","op":"api.list"})");
    };
    // The second one builds no walls any more, but agents of the first one may still be behind theirs.
    for (const auto& [confinement, signal] : {std::pair{"state", SIGKILL}, {"none", SIGTERM}}) {
        // The order of the two rounds matters. SIGKILL leaves no time to clean up, so the second
        // daemon meets the folder of the first, has to serve in it again, and removes it on
        // SIGTERM.
        auto daemon = start(confinement);
        daemon->waitForLine("listening on " + state);
        // Both agent sockets have to give the same list of operations, and a different one from
        // the socket for people.
        EXPECT_EQ(ask("/agent/agent.sock"), ask("/agent.sock"));
        EXPECT_NE(ask("/agent/agent.sock"), ask("/host.sock"));
        // The socket is alone in its folder, so whoever is given the folder gets nothing else with
        // it.
        EXPECT_EQ(std::distance(fs::directory_iterator(state + "/agent"), {}), 1);
        daemon->signal(signal);
        daemon->wait();
        EXPECT_EQ(fs::exists(state + "/agent"), signal == SIGKILL);
    }
}

TEST_F(Walls, AreNotPromisedWhereTheyCantBeBuilt)
{
    // Bubblewrap sets up its own network, and can't where no program may open a socket.
    const auto walled = start("state", {testing::builtProgram("korvo-host"), "offline-provider-probe"});
    // This local hides the fixture's path of the same name; start() still uses the path.
    const auto project = start("project");
    for (Program* const refused : {walled.get(), project.get()}) {
        EXPECT_EQ(refused->wait(), 1);
        EXPECT_TRUE(refused->errors().ends_with("; nothing was started (SessionConfinementUnavailable)\n"))
            << refused->errors();
    }
    EXPECT_TRUE(walled->errors().contains("needs bubblewrap")) << walled->errors();
    // Both refusals have to come before the state directory is made.
    EXPECT_FALSE(fs::exists(state));
}

TEST_F(Walls, AreNamedWhereAnAgentCantBeCheckedWithoutThem)
{
    // The folder isn't made by the fixture and has to be there before the script is written into
    // it.
    fs::create_directory(project);
    testing::putClaudeCode(project + "/claude", "");
    // Shows the daemon the whole file system as it is, except that bwrap is covered by /bin/false.
    // It thus finds bubblewrap installed, but every run of it fails.
    const auto daemon = start("none", {"/usr/bin/bwrap", "--die-with-parent", "--dev-bind", "/", "/", "--ro-bind",
                                       "/bin/false", "/usr/bin/bwrap"});
    daemon->waitForLine("listening on " + state);
    LocalClient person(state + "/host.sock");
    // Confinement is "none", yet checking the program still needs walls. The first request has to
    // say how to get them, the second has to refuse the session with the code.
    EXPECT_THAT(person.call(R"({"id":"1","op":"host.provider","provider":"claude"})"),
                HasSubstr("Install bubblewrap and allow user namespaces"));
    EXPECT_THAT(person.call(fmt::format(R"({{"id":"2","op":"session.start","command_id":"start","provider":"claude",)"
                                        R"("executable":"{0}/claude","project":"{0}"}})",
                                        project)),
                HasSubstr(R"("error":"SessionConfinementUnavailable")"));
}

} // namespace
} // namespace korvo
