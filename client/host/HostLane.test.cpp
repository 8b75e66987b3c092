/*
 * Checks what a lane makes of hosts that misbehave, and the limits and reading of requests and
 * replies. `Liar` is a real socket with a thread of its own, which `askAt` reaches through a lane
 * on an event loop; `HastyRoad` stands in for the connection itself, to fix the order of its
 * callbacks. The last two tests need no connection: they write requests up to the largest size and
 * read replies from payloads given as text.
 */
#include "client/host/HostLane.h"

#include "base/testing/TemporaryFolder.h"
#include "client/host/HostReply.h"
#include "client/host/LocalConnection.h"
#include "client/host/testing/Hello.h"
#include "core/protocol/HostRequest.h"
#include "core/protocol/SessionPages.h"
#include "core/protocol/Sizes.h"

#include <gtest/gtest.h>
#include <sys/socket.h>
#include <sys/un.h>
#include <thread>
#include <unistd.h>

namespace korvo {
namespace {

// Listens like a host, greets, and does something to the first request that no host does.
class Liar {
public:
    using Deed = std::function<void(int socket, const RequestId& request)>;

    explicit Liar(Deed deed) : deed_(std::move(deed))
    {
        sockaddr_un address{.sun_family = AF_UNIX, .sun_path = {}};
        // The rest of `sun_path` is zero, which ends the path.
        path().copy(address.sun_path, path().size());
        EXPECT_EQ(::bind(listener_.get(), reinterpret_cast<const sockaddr*>(&address), sizeof address), 0);
        EXPECT_EQ(::listen(listener_.get(), 8), 0);
        // Started last, when the socket listens already: a client can connect as soon as the
        // constructor is through.
        thread_ = std::thread([this] { serve(); });
    }
    ~Liar()
    {
        ::shutdown(listener_.get(), SHUT_RDWR);
        // The shutdown before it wakes `accept` if no client ever came, so that the thread can
        // end.
        thread_.join();
    }

    std::string path() const { return folder_ / "host.sock"; }

    static void reply(int socket, const RequestId& to, std::string_view payload)
    {
        ByteVector bytes(core::envelopeHeaderLength + payload.size());
        core::encodeEnvelope({.payload = asBytes(payload), .kind = HostMessage::reply, .correlation = to}, bytes).value();
        EXPECT_EQ(::send(socket, bytes.data(), bytes.size(), MSG_NOSIGNAL), static_cast<ssize_t>(bytes.size()));
    }

private:
    void serve()
    {
        // One client is served, with two envelopes: its greeting, which gets a proper reply, and
        // the request that the deed is for.
        const FileDescriptor client(::accept(listener_.get(), nullptr, nullptr));
        if (const auto greeting = read(client.get()))
            reply(client.get(), *greeting, testing::helloReply);
        if (const auto request = read(client.get()))
            deed_(client.get(), *request);
        // Keeps the socket open meanwhile. If it closed after a deed that does nothing, the client
        // would see `Disconnected` and not its own timeout.
        read(client.get()); // until the client has gone
    }

    static std::optional<RequestId> read(int socket)
    {
        ByteVector bytes(core::envelopeHeaderLength);
        if (::recv(socket, bytes.data(), bytes.size(), MSG_WAITALL) != static_cast<ssize_t>(bytes.size()))
            return std::nullopt;
        // The header tells how long the whole envelope is, so the rest can be read to its exact
        // end.
        bytes.resize(core::envelopeLength(bytes).value());
        ::recv(socket, bytes.data() + core::envelopeHeaderLength, bytes.size() - core::envelopeHeaderLength, MSG_WAITALL);
        return core::decodeEnvelopeFrame(bytes)->correlation;
    }

    testing::TemporaryFolder folder_;
    const FileDescriptor listener_{::socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0)};
    const Deed deed_;
    std::thread thread_;
};

// Asks for the sessions and gives what came of it.
Exchange askAt(const std::string& path, std::int64_t patience = seconds(30))
{
    SocketLoop loop;
    LocalRoad road(loop, path);
    HostLane lane(loop, road);
    Exchange exchange;
    const auto ask = [&]() -> Task<> {
        WrittenRequest request = WrittenRequest::from({.op = protocol::Method::SessionList}).value();
        // For this request alone. The greeting is written by the lane and keeps its own patience,
        // so a short one here can't run out during the greeting.
        request.patience = patience;
        exchange = co_await lane.exchange(std::move(request));
        loop.stop();
    };
    Tasks tasks;
    tasks.start(ask());
    loop.run();
    return exchange;
}

std::string_view nameOf(const Exchange& exchange)
{
    return exchange.reply ? "a reply" : errorName(exchange.reply.error());
}

TEST(HostLane, NamesWhatIsWrongWithAHost)
{
    // Each deed follows a good greeting, so the error belongs to the request and not to opening
    // the connection. The `WrongResponse` case replies to an empty correlation, which matches no
    // request, and nobody has set `pushed`.
    const struct {
        std::string_view name;
        Liar::Deed deed;
        std::int64_t patience = seconds(30);
    } cases[] = {
        {"Disconnected", [](int socket, const RequestId&) { ::shutdown(socket, SHUT_RDWR); }},
        {"InvalidEnvelope",
         [](int socket, const RequestId&) {
             // The stream ends in the middle of a header, which counts as a broken envelope and
             // not as a plain disconnect.
             EXPECT_EQ(::send(socket, "KRVE", 4, MSG_NOSIGNAL), 4);
             ::shutdown(socket, SHUT_WR);
         }},
        {"InvalidEnvelope",
         [](int socket, const RequestId&) {
             // As long as a whole header, so it is refused for what it holds and not for being cut
             // short.
             const std::string noise(core::envelopeHeaderLength, '?');
             ::send(socket, noise.data(), noise.size(), MSG_NOSIGNAL);
         }},
        {"WrongResponse", [](int socket, const RequestId&) { Liar::reply(socket, {}, R"({"id":"x","ok":true})"); }},
        {"HostTimedOut", [](int, const RequestId&) {}, milliseconds(20)},
    };
    for (const auto& [name, deed, patience] : cases) {
        const Liar liar(deed);
        const Exchange exchange = askAt(liar.path(), patience);
        EXPECT_EQ(nameOf(exchange), name);
        EXPECT_TRUE(exchange.left) << name << ": nobody knows what the host did";
    }

    const testing::TemporaryFolder empty;
    EXPECT_EQ(nameOf(askAt(empty / "host.sock")), "HostUnavailable");
    // 201 characters don't fit into `sun_path`, which has 108 bytes on Linux. It has to fail as an
    // absent host does.
    EXPECT_EQ(nameOf(askAt("/" + std::string(200, 'x'))), "HostUnavailable");
    // No connection came about, so nothing was sent and the caller can tell that the host did
    // nothing.
    EXPECT_FALSE(askAt(empty / "host.sock").left);
}

// Answers each request before it has taken in all of it.
class HastyRoad final : public HostRoad {
public:
    Task<std::unique_ptr<HostConnection>> connect() override { co_return std::make_unique<Line>(); }

private:
    struct Line final : HostConnection {
        void listen(Listener given) override { listener = std::move(given); }
        void hold(bool) override {}
        void send(ByteVector envelope, std::function<void()> left) override
        {
            // Taken from the envelope, since the lane accepts a reply only under the id of the
            // request under way.
            const RequestId request = core::decodeEnvelopeFrame(envelope)->correlation;
            std::string reply(core::envelopeHeaderLength + testing::helloReply.size(), '\0');
            const core::EnvelopeView view{
                .payload = asBytes(testing::helloReply), .kind = HostMessage::reply, .correlation = request};
            core::encodeEnvelope(view, {reinterpret_cast<Byte*>(reply.data()), reply.size()}).value();
            // Posted, so that `send` has returned before the reply arrives. `left` comes after it,
            // when its request is settled and the next may be under way; the lane compares ids to
            // ignore it.
            Loop::current().post([this, reply, left] {
                listener.received(HostMessage(reply));
                left();
            });
        }

        Listener listener;
    };
};

TEST(HostLane, TakesAnAnswerThatComesBeforeTheRequestHasLeft)
{
    SocketLoop loop;
    HastyRoad road;
    HostLane lane(loop, road);
    Exchange exchange;
    const auto ask = [&]() -> Task<> {
        exchange = co_await lane.exchange(WrittenRequest::from({.op = protocol::Method::SessionList}).value());
        loop.stop();
    };
    Tasks tasks;
    tasks.start(ask());
    loop.run();
    // The payload is a greeting's here too. That does no harm, as the lane passes replies on
    // without reading them.
    EXPECT_EQ(nameOf(exchange), "a reply");
}

TEST(WrittenRequest, IsNeverLongerThanHostsTake)
{
    std::string words;
    const auto write = [&] { return WrittenRequest::from({.op = protocol::Method::SessionMessage, .data = words}); };
    // The text alone fills the limit, so the JSON around it makes the request too long.
    words.resize(protocol::largestRequest, 'x');
    EXPECT_EQ(write().error(), Error::InvalidRequest);
    words.clear();
    // With empty data, the body's length is that of everything around the text. Each `x` then adds
    // one byte, as it needs no escaping.
    const std::size_t others = write()->body().size() + 64; // which the owner's confirmation may need
    words.resize(protocol::largestRequest - others, 'x');
    const auto longest = write();
    ASSERT_TRUE(longest);
    // One byte past the longest that was accepted, which shows that the limit is exact.
    words += 'x';
    EXPECT_EQ(write().error(), Error::InvalidRequest);
    const WrittenRequest confirmed = longest->confirmedBy(std::string(32, 'c'));
    EXPECT_LE(confirmed.body().size(), protocol::largestRequest);
    // The added field takes 56 bytes: 23 up to the value's opening quote, 32 for the value and 1
    // for the closing quote. That fits into the 64 kept free.
    EXPECT_TRUE(asText(confirmed.body()).ends_with(R"(,"owner_confirmation":"cccccccccccccccccccccccccccccccc"})"));
}

TEST(HostReply, ReadsWhatANewerHostSays)
{
    const auto read = [](std::string_view payload) {
        std::string envelope(core::envelopeHeaderLength + payload.size(), '\0');
        const core::EnvelopeView view{.payload = asBytes(payload), .kind = HostMessage::reply, .correlation = {}};
        core::encodeEnvelope(view, {reinterpret_cast<Byte*>(envelope.data()), envelope.size()}).value();
        return HostReply<protocol::SessionList<>>::read(HostMessage(std::move(envelope)));
    };
    const auto list = read(R"({"id":"a","ok":true,"after":0,"new":{"x":1},"sessions":[{"target":{"host":"h","session":"s",)"
                           R"("incarnation":"i"},"provider":"claude","project":"/p","project_name":"p","state":"running",)"
                           R"("session_state":"dreaming","state_seq":1,"cursor":2,"order":3}]})");
    // Two questions: the outer result says whether the payload could be read, the inner one
    // whether the host agreed. A refusal is a reply that was read well.
    ASSERT_TRUE(list && *list);
    EXPECT_EQ((*list)->sessions.front().project, "/p");
    EXPECT_EQ((*list)->sessions.front().activity, protocol::SessionActivity::Uncertain) << "a word that is new";

    const auto refused = read(R"({"id":"a","ok":false,"error":"InputBusy","not_dispatched":true})");
    ASSERT_TRUE(refused && !*refused);
    EXPECT_EQ(refused->refusal(), (Refusal{.code = "InputBusy", .isHarmless = true}));
    EXPECT_TRUE(refused->refusal().words().starts_with("This session is still receiving"));
    // Without `not_dispatched` the command may have had an effect, so the refusal isn't harmless.
    EXPECT_FALSE(read(R"({"id":"a","ok":false,"error":"StorageBusy"})")->refusal().isHarmless);
    // A null id makes it harmless even without `not_dispatched`.
    EXPECT_TRUE(read(R"({"id":null,"ok":false,"error":"InvalidRequest"})")->refusal().isHarmless);
    const Refusal risky = read(R"({"id":"a","ok":false,"error":"ConfirmationRequired","not_dispatched":true,"risk":)"
                               R"({"level":"destructive","reason":"It deletes files.","action":"rm"}})")->refusal();
    EXPECT_EQ(risky.words(), "It deletes files. Confirm “rm” to run it. Nothing was sent.");
    EXPECT_EQ(Refusal{.code = "Newer"}.words(), "The computer reported Newer. Check the command and its status.");

    // Neither a missing `ok` nor a negative position is taken for a refusal: the reply as a whole
    // is wrong.
    EXPECT_EQ(read(R"({"id":"a"})").error(), Error::WrongResponse);
    EXPECT_EQ(read(R"({"id":"a","ok":true,"after":-1})").error(), Error::WrongResponse);
}

} // namespace
} // namespace korvo
