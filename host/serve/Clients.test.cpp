/*
 * Runs the real accepting and serving code on a loop in a second thread and talks to it over a
 * Unix socket with blocking clients. Three small handlers stand behind it: one answers at once,
 * one echoes its data and one promises an answer that is posted to the loop. The tests cover the
 * order of replies, the limit on size and who gets a place when the host is full. Whatever touches
 * the clients object while the loop runs has to happen on the loop's thread, so the test thread
 * only posts work or uses sockets.
 */
#include "host/serve/Clients.h"

#include "base/testing/SettableClock.h"
#include "base/testing/TemporaryFolder.h"
#include "core/protocol/HostRequest.h"
#include "core/testing/LocalClient.h"
#include "database/Durability.h"
#include "host/platform/Sockets.h"
#include "host/request/Reply.h"
#include "host/request/RequestReader.h"
#include "host/serve/Dispatcher.h"

#include <gtest/gtest.h>
#include <thread>

namespace korvo::host {
namespace {

using korvo::testing::LocalClient;

// The serving half on a thread of its own, and clients that block as real ones do.
class ClientsTest : public ::testing::Test {
protected:
    ClientsTest()
    {
        dispatcher.serve(Method::HostStatus, [](Call& call) { return Reply(call).member("name", "desk").finish(); });
        dispatcher.serve(Method::HostSearch, [](Call& call) {
            return Reply(call).member("data", *call.request.data).finish();
        });
        dispatcher.serve(Method::CommandReceipt, [this](Call& call) -> Result<Answer> {
            promised = {call.requester.connection, call.correlation, std::string(call.request.id)};
            // Posted rather than called, so that the handler has returned its promise before the
            // answer arrives. Called directly, the refusal would find nothing promised and be
            // passed over.
            loop->post([this] { clients->refuse(promised, Error::CommandConflict, true); });
            return Answer::later();
        });
        clients.emplace(services, [this](int, Requester& requester) { requester.limited = areAgents; });
        EXPECT_TRUE(clients->acceptFrom(listener.get(), Requester::Road::local));
        thread = std::jthread([this] { EXPECT_TRUE(loop->run()); });
    }

    // The loop is stopped from its own thread and joined first; only then may this thread destroy
    // the clients, which still need the loop and the dispatcher.
    ~ClientsTest() override
    {
        loop->post([this] { loop->stop(); });
        thread.join();
        clients.reset();
    }

    static constexpr std::string_view status = R"({"id":"a","op":"host.status"})";
    static constexpr std::string_view noRoom = R"({"id":"a","ok":false,"error":"HostCapacity"})";

    // Each client is served before the next one connects. By then the host has admitted it, so the
    // places are surely taken and areAgents has been read when a test goes on to change it.
    std::vector<std::unique_ptr<LocalClient>> connect(std::size_t count) const
    {
        std::vector<std::unique_ptr<LocalClient>> all;
        while (all.size() < count) {
            all.push_back(std::make_unique<LocalClient>(path));
            EXPECT_TRUE(isServed(*all.back()));
        }
        return all;
    }

    static bool isServed(LocalClient& client) { return client.call(status).starts_with(R"({"id":"a","ok":true)"); }

    korvo::testing::TemporaryFolder folder;
    const std::string path = folder / "host.sock";
    std::unique_ptr<EventLoop> loop = std::move(EventLoop::open(systemClock()).value());
    FileDescriptor listener = std::move(korvo_host_listen(path).value());
    Dispatcher dispatcher{systemClock()};
    Durability durability{folder / "host.sqlite"};
    ClientServices services{*loop, systemClock(), dispatcher, durability};
    std::optional<Clients> clients;
    ReplyAddress promised;
    std::atomic<bool> areAgents = false; // those who connect from now on
    std::jthread thread;
};

// The third request is answered late, yet the reply to the fourth doesn't overtake it, as nothing
// is read while a promise is open. Unreadable text gets a null id and leaves the connection
// usable.
TEST_F(ClientsTest, AnswersEachRequestUnderItsIdInOrder)
{
    LocalClient client(path);
    client.send(R"({"id":"a","op":"host.status"})");
    client.send(R"({"id":"b","op":"host.pause"})");
    client.send(R"({"id":"c","op":"command.receipt"})");
    client.send(R"(nonsense)");
    client.send(R"({"id":"d","op":"host.status"})");
    const std::array expected = {
        R"({"id":"a","ok":true,"name":"desk"})",
        R"({"id":"b","ok":false,"error":"UnknownOperation","not_dispatched":true,"detail":{"method":"host.pause"}})",
        R"({"id":"c","ok":false,"error":"CommandConflict","not_dispatched":true})",
        R"({"id":null,"ok":false,"error":"InvalidRequest"})",
        R"({"id":"d","ok":true,"name":"desk"})",
    };
    for (const char* reply : expected)
        EXPECT_EQ(client.receive()->payload, reply);
}

TEST_F(ClientsTest, CarriesTheLargestRequestAndTheNextOneBehindIt)
{
    LocalClient client(path);
    const std::string begin = R"({"id":"a","op":"host.search","data":")";
    // The 2 bytes are the closing quote and brace, which makes the request exactly largestRequest
    // long.
    const std::string data(largestRequest - begin.size() - 2, 'x');
    const std::string request = begin + data + "\"}";
    // Sending blocks until the host has read enough, so it has a thread of its own while this one
    // takes the replies.
    std::thread sender([&] {
        client.send(request);
        client.send(R"({"id":"b","op":"host.status"})");
    });
    EXPECT_TRUE(client.receive()->payload == R"({"id":"a","ok":true,"data":")" + data + "\"}");
    EXPECT_EQ(client.receive()->payload, R"({"id":"b","ok":true,"name":"desk"})");
    sender.join();

    // A header that announces more is enough.
    std::array<Byte, core::envelopeHeaderLength> header{};
    ASSERT_TRUE(core::encodeEnvelope({.kind = 1}, header));
    // Overwrites the length in the header with one byte more than is allowed. No payload follows:
    // the host has to hang up on the header alone.
    storeBigEndian(header.data() + 8, static_cast<std::uint32_t>(largestRequest + 1));
    LocalClient tooLarge(path);
    tooLarge.sendBytes(header);
    EXPECT_FALSE(tooLarge.receive());
}

// Both latecomers get one reply and are then cut off. The second shows that even a request that
// can't be read uses up that single reply.
TEST_F(ClientsTest, TellsWhoComesTooLateThatThereIsNoRoom)
{
    const auto all = connect(Clients::most);
    LocalClient late(path);
    EXPECT_EQ(late.call(status), noRoom);
    EXPECT_FALSE(late.receive());
    LocalClient unreadable(path);
    EXPECT_EQ(unreadable.call("nonsense"), R"({"id":null,"ok":false,"error":"InvalidRequest"})");
    EXPECT_FALSE(unreadable.receive()) << "it must not keep the place from which others are refused";

    // A place that is left is taken by the next one.
    all.front()->sendBytes(asBytes("no envelope at all, whatever it says"));
    // Waiting for the end of the connection makes sure that the host has dealt with the bad bytes
    // before the next client tries for the place.
    EXPECT_FALSE(all.front()->receive());
    LocalClient next(path);
    EXPECT_TRUE(isServed(next));
}

// The 121st agent is refused although 8 places are free. Owners then take those 8, which makes
// 128, and after that an owner is refused as well.
TEST_F(ClientsTest, KeepsPlacesThatAgentsCantTake)
{
    areAgents = true;
    const auto agents = connect(120);
    LocalClient late(path);
    EXPECT_EQ(late.call(status), noRoom);
    areAgents = false;
    const auto owners = connect(8);
    LocalClient last(path);
    EXPECT_EQ(last.call(status), noRoom);
}

} // namespace
} // namespace korvo::host
