#include "base/testing/Program.h"
#include "base/testing/StandInAgent.h"
#include "base/testing/TemporaryFolder.h"

#include <gtest/gtest.h>

// A daemon in a container, where nobody is known as the owner: who may pair the first device with it.
namespace korvo {
namespace {

using testing::builtProgram;
using testing::Program;

class Containers : public ::testing::Test {
protected:
    // Puts a program in place that asks for an invitation, and then writes this line with the reply's error in `said`.
    std::string asker(const char* name, std::string_view line = "> ${said}")
    {
        testing::putStandInAgent(place / name, fmt::format(R"(connect {}/host.sock
                                                             ask {{"id":"1","op":"device.invite","command_id":"{}"}}
                                                             take said error
                                                             {}
                                                             exit 0)",
                                                           state, name, line));
        return place / name;
    }

    // Runs a program in the container, started from outside: as `docker exec` does.
    std::unique_ptr<Program> enter(std::vector<std::string> command) const
    {
        const std::string folder = place.path();
        const std::string spaces = fmt::format("/proc/{}/ns/", container->id());
        command.insert(command.begin(), {"/usr/bin/nsenter", "--preserve-credentials", "--user=" + spaces + "user",
                                         "--mount=" + spaces + "mnt", "--pid=" + spaces + "pid_for_children"});
        return std::make_unique<Program>(
            std::move(command),
            testing::ProgramSettings{.environment = {"LC_ALL=C", "HOME=" + folder, "PATH=" + folder}});
    }

    testing::TemporaryFolder place;
    const std::string state = place / "state";
    std::unique_ptr<Program> container;
};

TEST_F(Containers, LetOnlyThoseFromOutsidePairADeviceUnasked)
{
    const std::string inside = asker("inside");
    container = std::make_unique<Program>(std::vector<std::string>{
        "/usr/bin/unshare", "--user", "--map-root-user", "--pid", "--fork", "--kill-child", "--mount-proc", "/bin/sh",
        "-c", "echo ready; read go; " + inside + "; read end"});
    container->waitForLine("ready");
    const auto daemon = enter({builtProgram("korvo-host"), "--state-dir", state});
    daemon->waitForLine("listening on " + state);

    constexpr std::string_view refused = "\"OwnerProofRequired\"";
    EXPECT_NE(enter({asker("outside")})->readLine(), refused);
    container->write("\n");
    EXPECT_EQ(container->readLine(), refused);

    // The daemon came from outside as well, but what it runs can be anybody's.
    asker("goose", R"(> {"jsonrpc":"2.0","id":"korvo-initialize-v1","result":{"protocolVersion":1,)"
                   R"("agentInfo":{"name":${said},"version":"1"}}})");
    testing::putStandInAgent(place / "client", fmt::format(R"(connect {}/host.sock
                                                             ask {{"id":"1","op":"host.provider","provider":"goose"}}
                                                             take name agent_name
                                                             > ${{name}})",
                                                           state));
    EXPECT_EQ(enter({place / "client"})->readLine(), refused);
}

} // namespace
} // namespace korvo
