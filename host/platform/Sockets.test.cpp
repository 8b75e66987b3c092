/*
 * Runs the socket functions against real sockets in temporary folders and on the loopback address.
 * Each test plays both sides in one thread, which works because the kernel completes a connection
 * before it is accepted and holds written bytes until they are read. Where a refusal matters,
 * errno is checked too, as callers get the reason from there.
 */
#include "host/platform/Sockets.h"

#include "base/testing/TemporaryFolder.h"

#include <array>
#include <cerrno>
#include <filesystem>
#include <fstream>
#include <gtest/gtest.h>
#include <poll.h>
#include <sys/socket.h>
#include <sys/un.h>

namespace korvo::host {
namespace {

using korvo::testing::TemporaryFolder;

// Accepting doesn't block, so this first waits up to ten seconds for a client. It takes either
// accept function, as both have the same form.
FileDescriptor next(int listener, FileDescriptor (*accept)(int))
{
    pollfd wanted{.fd = listener, .events = POLLIN, .revents = 0};
    EXPECT_EQ(::poll(&wanted, 1, 10'000), 1);
    return accept(listener);
}

TEST(Sockets, CarryBytesBothWaysAndTellWhenThePeerEnds)
{
    const TemporaryFolder folder;
    const std::string path = folder.path() / "host.sock";
    const auto listener = korvo_host_listen(path);
    ASSERT_TRUE(listener);
    EXPECT_EQ(std::filesystem::status(path).permissions(), std::filesystem::perms(0600));
    EXPECT_FALSE(korvo_host_accept(listener->get())) << "nobody has called yet";

    auto client = korvo_host_connect_local(path, std::nullopt);
    ASSERT_TRUE(client);
    const auto served = next(listener->get(), korvo_host_accept);
    ASSERT_TRUE(served);

    std::array<Byte, 8> buffer{};
    // Nothing was sent yet, which must not look like an end.
    EXPECT_EQ(korvo_host_socket_read(served.get(), buffer).state, Moved::State::tryAgain);
    EXPECT_EQ(korvo_host_socket_write(client->get(), asBytes("hello")).bytes, 5u);
    // The read that follows still gets all 5 bytes, so looking took nothing out.
    EXPECT_EQ(korvo_host_socket_peer_state(served.get()), PeerState::open);
    EXPECT_EQ(korvo_host_socket_read(served.get(), buffer).bytes, 5u);
    client->reset();
    EXPECT_EQ(korvo_host_socket_peer_state(served.get()), PeerState::ended);
    EXPECT_EQ(korvo_host_socket_read(served.get(), buffer).state, Moved::State::ended);
    // Gets here only if the write to a closed peer raises no SIGPIPE.
    EXPECT_EQ(korvo_host_socket_write(served.get(), asBytes("x")).state, Moved::State::failed);
}

TEST(Sockets, ReplaceOnlyWhatAnEarlierRunLeft)
{
    const TemporaryFolder folder;
    const std::string path = folder.path() / "host.sock";
    // The listener closes at the end of this statement, but closing doesn't remove the file.
    ASSERT_TRUE(korvo_host_listen(path)); // its file stays behind
    EXPECT_TRUE(korvo_host_listen(path));

    const std::string file = folder.path() / "agent.sock";
    std::ofstream(file) << "mine";
    EXPECT_EQ(korvo_host_listen(file).error(), Error::ListenerFailed);
    // Still the 4 bytes of "mine": the refused file wasn't touched.
    EXPECT_EQ(std::filesystem::file_size(file), 4u);
}

TEST(Sockets, RefuseWhatCannotBeReached)
{
    const TemporaryFolder folder;
    // One character over the limit, with the slash.
    const std::string tooLong = "/" + std::string(longestSocketPath, 'x');
    EXPECT_FALSE(korvo_host_listen(tooLong));
    EXPECT_FALSE(korvo_host_connect_local(tooLong, std::nullopt));
    EXPECT_EQ(errno, ENAMETOOLONG);
    EXPECT_FALSE(korvo_host_connect_local(folder.path() / "none", std::nullopt));
    EXPECT_EQ(errno, ENOENT);
    // One nanosecond on the monotonic clock is long past, so the answer is ETIMEDOUT, where the
    // same path without a deadline gave ENOENT.
    EXPECT_FALSE(korvo_host_connect_local(folder.path() / "none", 1));
    EXPECT_EQ(errno, ETIMEDOUT);
}

TEST(Sockets, ListenOnNumericAddressesAndReachServersOnThisComputer)
{
    EXPECT_FALSE(korvo_host_tcp_listen("localhost", 0));
    const auto listener = korvo_host_tcp_listen("127.0.0.1", 0);
    ASSERT_TRUE(listener);
    EXPECT_NE(listener->port, 0);

    const auto client = korvo_host_connect_loopback(listener->port);
    ASSERT_TRUE(client);
    const auto served = next(listener->socket.get(), korvo_host_tcp_accept);
    EXPECT_TRUE(served);
    // The connection was accepted above, so its result is settled by now.
    EXPECT_TRUE(korvo_host_connect_result(client->get()));
}

TEST(Sockets, TellTheServiceManagerUnderBothKindsOfName)
{
    const TemporaryFolder folder;
    const std::string path = folder.path() / "notify";
    ::unsetenv("NOTIFY_SOCKET");
    // Without the variable there is nobody to tell, which counts as told.
    EXPECT_TRUE(korvo_host_notify_ready());

    // A path in the file system, then an abstract name; the folder's path within it keeps it apart
    // from those of other runs.
    for (const std::string& name : {path, "@korvo-test" + path}) {
        sockaddr_un address{.sun_family = AF_UNIX, .sun_path = {}};
        name.copy(address.sun_path, name.size());
        if (name[0] == '@')
            address.sun_path[0] = '\0';
        const FileDescriptor manager(::socket(AF_UNIX, SOCK_DGRAM, 0));
        // Must be counted as korvo_host_notify does, since an abstract name with more zeros at its
        // end is another name.
        const auto length = static_cast<socklen_t>(offsetof(sockaddr_un, sun_path) + name.size());
        ASSERT_EQ(::bind(manager.get(), reinterpret_cast<const sockaddr*>(&address), length), 0);

        ::setenv("NOTIFY_SOCKET", name.c_str(), 1);
        EXPECT_TRUE(korvo_host_notify_ready()) << name;
        std::array<Byte, 32> buffer{};
        // The datagram is already queued when the call above returns, so this blocking socket has
        // something to read.
        const Moved told = korvo_host_socket_read(manager.get(), buffer);
        EXPECT_EQ(asText(Bytes(buffer).first(told.bytes)), "READY=1");
    }
    ::unsetenv("NOTIFY_SOCKET");
}

} // namespace
} // namespace korvo::host
