/*
 * Runs the built korvo-host as a process of its own and watches it from outside: its stderr, its
 * sockets, its exit status and what it tells NOTIFY_SOCKET. A ReadySocket stands in for the
 * service manager and has to be bound before the daemon starts, or the first message would have
 * nowhere to go.
 */
#include "base/testing/Program.h"
#include "base/testing/TemporaryFolder.h"
#include "core/testing/LocalClient.h"
#include "host/store/HostStore.h"
#include "host/store/SchemaSteps.h"

#include <csignal>
#include <fstream>
#include <gtest/gtest.h>
#include <sys/socket.h>
#include <sys/un.h>

namespace korvo::host {
namespace {

// Whole and in binary, so that two results can be compared byte for byte.
std::string contentOf(const std::string& path)
{
    std::ifstream file(path, std::ios::binary);
    return {std::istreambuf_iterator<char>(file), {}};
}

// Where the host reports that it can be reached, as to systemd.
class ReadySocket {
public:
    explicit ReadySocket(const std::string& path) : socket_(::socket(AF_UNIX, SOCK_DGRAM | SOCK_CLOEXEC, 0))
    {
        sockaddr_un address{.sun_family = AF_UNIX, .sun_path = {}};
        // Leaves the last byte of the zeroed array alone, so the path stays terminated; a longer
        // one would be cut.
        path.copy(address.sun_path, sizeof(address.sun_path) - 1);
        EXPECT_EQ(::bind(socket_.get(), reinterpret_cast<const sockaddr*>(&address), sizeof(address)), 0);
        // A daemon that never reports fails the test after 30 seconds instead of hanging it.
        const timeval patience{.tv_sec = 30, .tv_usec = 0};
        ::setsockopt(socket_.get(), SOL_SOCKET, SO_RCVTIMEO, &patience, sizeof(patience));
    }

    // Takes one datagram for each call, in the order sent. A timeout gives -1, which becomes an
    // empty string and fails the comparison.
    std::string wait()
    {
        std::array<char, 64> message;
        const ssize_t size = ::recv(socket_.get(), message.data(), message.size(), 0);
        return {message.data(), static_cast<std::size_t>(std::max<ssize_t>(size, 0))};
    }

private:
    FileDescriptor socket_;
};

TEST(DaemonCommand, TellsOfANewerStoreAndLeavesItAlone)
{
    const korvo::testing::TemporaryFolder place;
    const std::string state = place / "state";
    {
        // The block closes the store before its bytes are read and the daemon opens it.
        const StateFolder folder = StateFolder::open(state).value();
        HostStore store = openHostStore(folder, {}).value();
        // SQLite keeps this number in the database file; 99 is beyond what the host supports.
        store.connection->runScript("PRAGMA user_version=99").value();
        store.database->durability().stop();
    }
    const std::string before = contentOf(state + "/host.sqlite");

    ReadySocket ready(place / "ready");
    korvo::testing::Program daemon({korvo::testing::builtProgram("korvo-host"), "--state-dir", state},
                                   {.environment = {"LC_ALL=C", "NOTIFY_SOCKET=" + (place / "ready")}});
    // Stops short of the supported format, which changes with the schema.
    daemon.waitForError("(storage format 99), and this korvo-host 0.1.5 reads formats up to");
    daemon.waitForError("(IncompatibleHostState)\n");
    // The refusing host reports itself ready too, since it does answer clients.
    EXPECT_EQ(ready.wait(), "READY=1");
    // A newer app may say what this host can't read.
    const std::string reply =
        korvo::testing::LocalClient(state + "/host.sock").call(R"({"id":"1","op":"hello","new_member":true})");
    // The text is a format string, so doubled braces stand for single ones and the three values
    // fill the rest.
    EXPECT_EQ(reply, fmt::format(R"({{"id":"1","ok":false,"error":"IncompatibleHostState","not_dispatched":true,)"
                                 R"("state_dir":"{}","stored_format":99,"supported_format":{},"host_version":"0.1.5"}})",
                                 state, currentSchemaVersion));
    // Only the client socket is there; agents get none from a host that can't read its store.
    EXPECT_FALSE(std::filesystem::exists(state + "/agent.sock"));
    daemon.signal(SIGTERM);
    EXPECT_EQ(daemon.wait(), 0) << daemon.errors();
    // Neither the refusal nor the stop has written to the database.
    EXPECT_EQ(contentOf(state + "/host.sqlite"), before);
}

// Ending agents can take longer than a service manager waits by itself.
TEST(DaemonCommand, AsksForTheTimeThatItsStopMayTake)
{
    const korvo::testing::TemporaryFolder place;
    ReadySocket manager(place / "manager");
    korvo::testing::Program daemon({korvo::testing::builtProgram("korvo-host"), "--state-dir", place / "state"},
                                   {.environment = {"LC_ALL=C", "NOTIFY_SOCKET=" + (place / "manager")}});
    EXPECT_EQ(manager.wait(), "READY=1");
    daemon.signal(SIGTERM);
    // In microseconds, so 35 seconds. It is the second datagram, sent after the signal.
    EXPECT_EQ(manager.wait(), "EXTEND_TIMEOUT_USEC=35000000");
    EXPECT_EQ(daemon.wait(), 0) << daemon.errors();
}

} // namespace
} // namespace korvo::host
