/*
 * Runs the client against a small host in a thread. It checks that the reply is found behind a
 * pushed message, that this message is kept for later, that a hang-up gives nothing and that a
 * missing socket throws.
 */
#include "core/testing/LocalClient.h"

#include "base/testing/TemporaryFolder.h"

#include <gtest/gtest.h>

#include <sys/socket.h>
#include <sys/un.h>
#include <thread>

namespace korvo::testing {
namespace {

// A host that pushes its own message before it answers, in pieces, and then hangs up.
void answerOne(int listener, std::string_view reply)
{
    const FileDescriptor connection(::accept(listener, nullptr, nullptr));
    // Five for "hello", so the read takes exactly the one request.
    ByteVector request(core::envelopeHeaderLength + 5);
    ASSERT_EQ(readUpTo(connection.get(), request).value(), request.size());
    const auto asked = core::decodeEnvelopeFrame(request).value();
    EXPECT_EQ(asText(asked.payload), "hello");

    ByteVector output(200);
    const std::size_t pushed = core::encodeEnvelope({asBytes("event"), 3, {}}, output).value().size();
    // Carries the request's correlation, by which `call` tells it from the event in front of it.
    const core::EnvelopeView answer{asBytes(reply), 2, asked.correlation};
    output.resize(pushed + core::encodeEnvelope(answer, MutableBytes(output).subspan(pushed)).value().size());
    ASSERT_TRUE(writeAll(connection.get(), Bytes(output).first(40)).has_value());
    ASSERT_TRUE(writeAll(connection.get(), Bytes(output).subspan(40)).has_value());
}

TEST(LocalClient, CallsTheHost)
{
    const TemporaryFolder folder;
    sockaddr_un address{.sun_family = AF_UNIX, .sun_path = {}};
    (folder / "host.sock").copy(address.sun_path, sizeof address.sun_path - 1);
    const FileDescriptor listener(::socket(AF_UNIX, SOCK_STREAM, 0));
    ASSERT_EQ(::bind(listener.get(), reinterpret_cast<const sockaddr*>(&address), sizeof address), 0);
    // Before the client is made: its connect succeeds through the backlog, though nobody accepts
    // until the thread runs.
    ASSERT_EQ(::listen(listener.get(), 1), 0);

    LocalClient client(folder / "host.sock");
    const std::jthread host(answerOne, listener.get(), "good day");
    EXPECT_EQ(client.call("hello"), "good day");
    EXPECT_EQ(client.receive()->payload, "event");
    // Waits until `answerOne` returns, as its descriptor then closes the connection.
    EXPECT_FALSE(client.receive().has_value());
    EXPECT_THROW(LocalClient(folder / "other.sock"), std::runtime_error);
}

} // namespace
} // namespace korvo::testing
