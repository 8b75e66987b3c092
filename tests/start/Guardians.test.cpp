#include "base/FileDescriptor.h"
#include "base/testing/Program.h"
#include "base/testing/TemporaryFolder.h"

#include <csignal>
#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/file.h>
#include <sys/socket.h>
#include <sys/stat.h>
#include <sys/un.h>
#include <unistd.h>

// The daemon and the guardians of agents that outlive it.
namespace korvo {
namespace {

using testing::Program;

// As much of one as the daemon sees: a socket, and a lease that somebody has locked.
class StandInGuardian {
public:
    StandInGuardian(const std::string& state, char digit)
        : name_(state + "/processes/" + std::string(32, digit)),
          socket_(::socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0)),
          lease_(::open(lease().c_str(), O_RDWR | O_CREAT | O_CLOEXEC, 0600))
    {
        sockaddr_un address{.sun_family = AF_UNIX, .sun_path = {}};
        (name_ + ".sock").copy(address.sun_path, sizeof address.sun_path - 1);
        EXPECT_EQ(::bind(socket_.get(), reinterpret_cast<const sockaddr*>(&address), sizeof address), 0);
        EXPECT_EQ(::chmod(address.sun_path, 0600), 0);
        EXPECT_EQ(::flock(lease_.get(), LOCK_EX | LOCK_NB), 0);
    }

    std::string lease() const { return name_ + ".lease"; }

private:
    const std::string name_;
    const FileDescriptor socket_;
    const FileDescriptor lease_;
};

class Guardians : public ::testing::Test {
protected:
    std::unique_ptr<Program> start(const std::string& variable = "")
    {
        return std::make_unique<Program>(
            std::vector<std::string>{testing::builtProgram("korvo-host"), "--state-dir", state},
            testing::ProgramSettings{.environment = {"LC_ALL=C", variable}});
    }

    std::unique_ptr<Program> serve(const std::string& variable = "")
    {
        auto daemon = start(variable);
        daemon->waitForLine("listening on " + state);
        return daemon;
    }

    static void stop(Program& daemon)
    {
        daemon.signal(SIGTERM);
        EXPECT_EQ(daemon.wait(), 0) << daemon.errors();
    }

    // Guardians obey the process that has locked the first byte of this file.
    pid_t ruler() const
    {
        const FileDescriptor file(::open((state + "/host.authority").c_str(), O_RDWR | O_CLOEXEC));
        struct flock lock{.l_type = F_WRLCK, .l_whence = SEEK_SET, .l_start = 0, .l_len = 1, .l_pid = 0};
        EXPECT_EQ(::fcntl(file.get(), F_GETLK, &lock), 0);
        return lock.l_type == F_UNLCK ? 0 : lock.l_pid;
    }

    testing::TemporaryFolder place;
    const std::string state = place / "state";
};

TEST_F(Guardians, ObeyTheDaemonThatServes)
{
    for (const int signal : {SIGKILL, SIGTERM}) {
        auto daemon = serve();
        EXPECT_EQ(ruler(), daemon->id());
        daemon->signal(signal);
        daemon->wait();
        EXPECT_EQ(ruler(), 0);
    }
}

TEST_F(Guardians, AreExpectedBackByTheNextDaemon)
{
    const std::string keepAgents = "KORVO_SURVIVE_STOP=1";
    auto first = serve(keepAgents);
    const StandInGuardian lost(state, 'a');
    const StandInGuardian other(state, 'b');
    stop(*first);
    stop(*serve(keepAgents)); // with both still there

    std::filesystem::remove(lost.lease());
    auto refused = start();
    EXPECT_EQ(refused->wait(), 1);
    EXPECT_TRUE(refused->errors().ends_with(" (HostProcessLeaseChanged)\n")) << refused->errors();
}

TEST_F(Guardians, AreNamedWhenAStopCannotEndThem)
{
    auto daemon = serve();
    const StandInGuardian lost(state, 'a');
    daemon->signal(SIGTERM);
    EXPECT_EQ(daemon->wait(), 1);
    EXPECT_TRUE(daemon->errors().ends_with(" or end by themselves (HostAgentsNotDrained)\n")) << daemon->errors();
}

} // namespace
} // namespace korvo
