#include "base/testing/Program.h"
#include "base/testing/TemporaryFolder.h"
#include "core/testing/LocalClient.h"

#include <csignal>
#include <gtest/gtest.h>

// The daemon when its agents are to be walled in.
namespace korvo {
namespace {

namespace fs = std::filesystem;
using testing::LocalClient;
using testing::Program;

class Walls : public ::testing::Test {
protected:
    std::unique_ptr<Program> start(const std::string& confinement, std::vector<std::string> command = {})
    {
        command.insert(command.end(), {testing::builtProgram("korvo-host"), "--state-dir", state, "--session-confinement",
                                       confinement});
        return std::make_unique<Program>(std::move(command), testing::ProgramSettings{.environment = {"LC_ALL=C"}});
    }

    testing::TemporaryFolder place;
    const std::string state = place / "state";
};

TEST_F(Walls, HaveASocketForAgentsInAFolderOfItsOwn)
{
    const auto ask = [&](const char* socket) {
        return LocalClient(state + socket).call(R"({"id":"1","op":"api.list"})");
    };
    // The second one builds no walls any more, but agents of the first one may still be behind theirs.
    for (const auto& [confinement, signal] : {std::pair{"state", SIGKILL}, {"none", SIGTERM}}) {
        auto daemon = start(confinement);
        daemon->waitForLine("listening on " + state);
        EXPECT_EQ(ask("/agent/agent.sock"), ask("/agent.sock"));
        EXPECT_NE(ask("/agent/agent.sock"), ask("/host.sock"));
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
    const auto project = start("project");
    for (Program* const refused : {walled.get(), project.get()}) {
        EXPECT_EQ(refused->wait(), 1);
        EXPECT_TRUE(refused->errors().ends_with("; nothing was started (SessionConfinementUnavailable)\n"))
            << refused->errors();
    }
    EXPECT_TRUE(walled->errors().contains("needs bubblewrap")) << walled->errors();
    EXPECT_FALSE(fs::exists(state));
}

} // namespace
} // namespace korvo
