#include "base/testing/Program.h"
#include "base/testing/TemporaryFolder.h"
#include "core/testing/LocalClient.h"

#include <csignal>
#include <gtest/gtest.h>

// A state directory is a host. Whatever becomes of it or its copies, no two daemons are the same host at a time.
namespace korvo {
namespace {

namespace fs = std::filesystem;
using testing::Program;

class Copies : public ::testing::Test {
protected:
    std::string at(const char* name) { return place / name; }

    std::unique_ptr<Program> start(const char* name)
    {
        return std::make_unique<Program>(
            std::vector<std::string>{testing::builtProgram("korvo-host"), "--state-dir", at(name)},
            testing::ProgramSettings{.environment = {"LC_ALL=C"}});
    }

    std::unique_ptr<Program> serve(const char* name)
    {
        auto daemon = start(name);
        daemon->waitForLine("listening on " + at(name) + "/host.sock");
        return daemon;
    }

    std::string refusal(const char* name)
    {
        auto daemon = start(name);
        EXPECT_EQ(daemon->wait(), 1);
        return daemon->errors();
    }

    // Who answers there.
    std::string hostAt(const char* name)
    {
        const std::string reply = testing::LocalClient(at(name) + "/host.sock").call(R"({"id":"1","op":"hello"})");
        const std::size_t host = reply.find(R"("host":")");
        return host == std::string::npos ? reply : reply.substr(host + 8, 32);
    }

    static int stop(Program& daemon, int signal = SIGTERM)
    {
        daemon.signal(signal);
        return daemon.wait();
    }

    void copy(const char* from, const char* to)
    {
        fs::create_directory(at(to), at(from));
        for (const auto& entry : fs::directory_iterator(at(from)))
            if (!entry.is_socket())
                fs::copy(entry, fs::path(at(to)) / entry.path().filename(), fs::copy_options::recursive);
    }

    testing::TemporaryFolder place;
};

TEST_F(Copies, NeverServeBesideTheirHost)
{
    EXPECT_EQ(stop(*serve("state")), 0);
    copy("state", "clean");
    auto original = serve("state");
    const std::string host = hostAt("state");
    copy("state", "running");

    EXPECT_TRUE(refusal("state").ends_with("(HostAlreadyRunning)\n"));
    EXPECT_TRUE(refusal("running").ends_with("(HostCopyUnclean)\n"));
    const std::string said = refusal("clean");
    EXPECT_TRUE(said.ends_with("(HostIdentityRunning)\n") && said.contains("from " + at("state") + ";")) << said;
    EXPECT_EQ(hostAt("state"), host);
    EXPECT_EQ(stop(*original), 0);

    auto copied = serve("clean");
    EXPECT_EQ(hostAt("clean"), host);
    EXPECT_TRUE(refusal("state").ends_with("(HostIdentityRunning)\n"));
    EXPECT_EQ(stop(*copied), 0);
}

TEST_F(Copies, AreToldFromAHostThatWasMovedAfterACrash)
{
    auto killed = serve("state");
    const std::string host = hostAt("state");
    stop(*killed, SIGKILL);
    fs::rename(at("state"), at("moved"));
    killed = serve("moved");
    EXPECT_EQ(hostAt("moved"), host);
    stop(*killed, SIGKILL);

    fs::rename(at("moved/host.processes"), at("old"));
    EXPECT_TRUE(refusal("moved").ends_with("(HostProcessLeaseChanged)\n"));
    fs::remove(at("moved/host.processes"));
    fs::rename(at("old"), at("moved/host.processes"));
    auto last = serve("moved");
    EXPECT_EQ(hostAt("moved"), host);
    EXPECT_EQ(stop(*last), 0);
}

} // namespace
} // namespace korvo
