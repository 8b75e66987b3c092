#include "base/testing/Program.h"
#include "base/testing/TemporaryFolder.h"
#include "core/testing/LocalClient.h"

#include <gtest/gtest.h>
#include <sys/socket.h>

// Many clients at once, most of them behaving badly.
namespace korvo {
namespace {

using testing::LocalClient;

constexpr const char* hello = R"({"id":"1","op":"hello"})";
constexpr std::size_t places = 128;

ByteVector envelopeOf(std::string_view request)
{
    ByteVector envelope(core::envelopeHeaderLength + request.size());
    EXPECT_TRUE(core::encodeEnvelope({.payload = asBytes(request), .kind = 1}, envelope));
    return envelope;
}

// Sends requests for as long as the host takes them, and reads no reply.
void flood(LocalClient& client)
{
    const ByteVector envelope = envelopeOf(R"({"id":"f","op":"api.describe","method":"session.start"})");
    std::size_t sent = 0;
    while (sent < 1'000'000 &&
           ::send(client.descriptor(), envelope.data(), envelope.size(), MSG_DONTWAIT | MSG_NOSIGNAL) ==
               static_cast<ssize_t>(envelope.size()))
        sent += envelope.size();
}

TEST(Crowd, NobodyWaitsForWhoMisbehaves)
{
    const testing::TemporaryFolder place;
    const std::string state = place / "state";
    testing::Program daemon({testing::builtProgram("korvo-host"), "--state-dir", state}, {.environment = {"LC_ALL=C"}});
    daemon.waitForLine("listening on " + state);
    const auto connect = [&] { return std::make_unique<LocalClient>(state + "/host.sock"); };

    std::vector<std::unique_ptr<LocalClient>> clients;
    for (std::size_t index = 0; index < places; ++index) {
        clients.push_back(connect());
        ASSERT_TRUE(clients.back()->call(hello).starts_with(R"({"id":"1","ok":true)")) << index;
    }
    EXPECT_EQ(connect()->call(hello), R"({"id":"1","ok":false,"error":"HostCapacity"})");

    for (std::size_t index = 0; index < 40; ++index)
        clients[index]->sendBytes(asBytes(std::string_view("KRVE\1\0\0\1\0\0", 10))); // and never the rest
    for (std::size_t index = 40; index < 80; ++index)
        flood(*clients[index]);
    for (std::size_t index = 80; index < 100; ++index) {
        clients[index]->send(hello);
        clients[index].reset(); // without waiting for the answer
    }

    // The others send three requests at once, cut in two anywhere, and get their answers in order.
    ByteVector requests;
    for (const std::string_view id : {"x", "y", "z"})
        for (const Byte byte : envelopeOf(fmt::format(R"({{"id":"{}","op":"hello"}})", id)))
            requests.push_back(byte);
    const auto cut = [&](std::size_t index) { return requests.size() * (index - 99) / (places - 99); };
    for (std::size_t index = 100; index < places; ++index)
        clients[index]->sendBytes(Bytes(requests).first(cut(index)));
    for (std::size_t index = 100; index < places; ++index)
        clients[index]->sendBytes(Bytes(requests).subspan(cut(index)));
    for (std::size_t index = 100; index < places; ++index)
        for (const std::string_view id : {"x", "y", "z"})
            EXPECT_TRUE(clients[index]->receive()->payload.starts_with(fmt::format(R"({{"id":"{}","ok":true)", id)))
                << index;

    // The places of those who left are free again, once the host has seen them go.
    for (std::size_t index = 80; index < 100; ++index) {
        std::string reply;
        for (int attempt = 0; attempt < 1'000 && !reply.starts_with(R"({"id":"1","ok":true)"); ++attempt) {
            clients[index] = connect();
            reply = clients[index]->call(hello);
        }
        EXPECT_TRUE(reply.starts_with(R"({"id":"1","ok":true)")) << index << reply;
    }
    daemon.signal(SIGTERM);
    EXPECT_EQ(daemon.wait(), 0);
}

} // namespace
} // namespace korvo
