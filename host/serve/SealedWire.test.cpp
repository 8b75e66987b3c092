/*
 * Drives the sealed wire through a real client, dispatcher and event loop, over a socket pair and
 * on a single thread. `Host` holds the loop and two routes, while `Connection` plays the
 * initiator: it seals requests with its own end of the channel and turns the host's loop between
 * its socket calls. The host therefore makes progress only while a connection sends or reads. One
 * test mixes the largest request with small ones from a second connection, the other checks that
 * each kind of misbehaviour ends its own connection and leaves a second one served.
 */
#include "base/testing/SettableClock.h"
#include "base/testing/TemporaryFolder.h"
#include "core/channel/ChannelMessage.h"
#include "core/channel/DirectChunks.h"
#include "core/channel/EndToEndChannel.h"
#include "core/protocol/HostRequest.h"
#include "database/Durability.h"
#include "host/request/Reply.h"
#include "host/request/RequestReader.h"
#include "host/serve/Client.h"
#include "host/serve/Dispatcher.h"

#include <gtest/gtest.h>
#include <sys/ioctl.h>
#include <sys/socket.h>

namespace korvo::host {
namespace {

constexpr std::uint8_t requestKind = 1;
constexpr std::string_view statusRequest = R"({"id":"b","op":"host.status"})";
constexpr std::string_view statusReply = R"({"id":"b","ok":true,"name":"desk"})";

// The two ends mirror each other: what the initiator sends with, `forth`, is what the responder
// receives with, and `back` serves the other way. If both ends took the same order, neither could
// open the other's records.
core::EndToEndChannel endOf(core::ChannelDirection direction)
{
    const bool initiates = direction == core::ChannelDirection::FromInitiator;
    const std::array<Byte, 32> forth{1};
    const std::array<Byte, 32> back{2};
    core::EndToEndChannel channel;
    channel.direction = direction;
    channel.begin({.sendKey = Secret<32>(initiates ? forth : back), .receiveKey = Secret<32>(initiates ? back : forth)});
    return channel;
}

// The buffer has exactly the envelope's length. A kind other than `requestKind` makes a
// well-formed envelope that the wire must still refuse.
ByteVector envelopeOf(std::string_view payload, std::uint8_t kind = requestKind)
{
    ByteVector envelope(core::envelopeHeaderLength + payload.size());
    EXPECT_TRUE(core::encodeEnvelope({.payload = asBytes(payload), .kind = kind}, envelope));
    return envelope;
}

struct Host {
    Host()
    {
        dispatcher.serve(Method::HostStatus, [](Call& call) { return Reply(call).member("name", "desk").finish(); });
        // Gives the data back as it came, so that a large request also makes a large reply of many
        // chunks.
        dispatcher.serve(Method::HostSearch,
                         [](Call& call) { return Reply(call).member("data", *call.request.data).finish(); });
    }

    korvo::testing::TemporaryFolder folder;
    korvo::testing::SettableClock clock;
    std::unique_ptr<EventLoop> loop = std::move(EventLoop::open(clock).value());
    Dispatcher dispatcher{clock};
    Durability durability{folder / "host.sqlite"};
    // Comes last, since it refers to the members above and these are set up in the order of their
    // declaration.
    ClientServices services{*loop, clock, dispatcher, durability};
};

// Both ends of one connection. The host's loop turns whenever this end waits, on the same thread.
class Connection {
public:
    explicit Connection(Host& host) : host_(host)
    {
        std::array<int, 2> ends{};
        // Neither end may block: both live on one thread, and a call that waited for the other end
        // would wait forever.
        EXPECT_EQ(::socketpair(AF_UNIX, SOCK_STREAM | SOCK_NONBLOCK | SOCK_CLOEXEC, 0, ends.data()), 0);
        socket_ = FileDescriptor(ends[0]);
        // Only the number is kept, to ask how much is unread. The descriptor itself belongs to the
        // wire.
        hostSocket_ = ends[1];
        auto wire = openSealedWire(FileDescriptor(ends[1]), endOf(core::ChannelDirection::FromResponder), largestRequest,
                                   host.clock);
        client_ = std::move(Client::open(host.services, std::move(wire), {.road = Requester::Road::remote},
                                         Client::Admission::full, [this] { ended_ = true; })
                                .value());
    }

    bool ended() const { return ended_; }

    // Returns once the host has taken everything in.
    void send(Bytes bytes)
    {
        while (!ended_ && !bytes.empty()) {
            const ssize_t count = ::send(socket_.get(), bytes.data(), bytes.size(), MSG_NOSIGNAL);
            // A full socket gives -1, which counts as nothing sent: the same bytes are tried again
            // after the host has had its turn to read.
            bytes = bytes.subspan(static_cast<std::size_t>(std::max<ssize_t>(count, 0)));
            turn();
        }
        // `unread` begins at 1 so that the loop turns at least once. It ends when the host's end
        // of the socket is empty, or when the connection is over and nothing will be read any
        // more.
        for (int unread = 1; !ended_ && unread != 0;) {
            turn();
            EXPECT_EQ(::ioctl(hostSocket_, FIONREAD, &unread), 0);
        }
    }

    ByteVector sealed(Bytes record)
    {
        ByteVector message(4 + core::maximumChannelFrame);
        const std::size_t length = channel_.seal(record, std::span(message).subspan(4)).value().size();
        storeBigEndian(message.data(), static_cast<std::uint32_t>(length));
        message.resize(4 + length);
        return message;
    }

    ByteVector sealedChunk(Bytes envelope, std::size_t index)
    {
        ByteVector chunk(core::chunkHeaderLength + core::chunkDataLength);
        // The buffer has room for the largest chunk; what comes back is only the part in use,
        // which matters for an envelope's last, shorter chunk.
        return sealed(core::encodeDirectChunk(envelope, static_cast<std::uint16_t>(index), chunk).value());
    }

    void sendChunks(Bytes envelope, std::size_t from, std::size_t to)
    {
        // `to` itself isn't sent, so 0 to 1 is the first chunk alone. A gap between two calls
        // makes a chunk out of turn.
        for (std::size_t index = from; index < to; ++index)
            send(sealedChunk(envelope, index));
    }

    // The next chunk of a reply, and the reply when that was its last.
    std::optional<std::string> receiveChunk()
    {
        std::array<Byte, 4> length{};
        ByteVector frame;
        if (!read(length))
            return "closed";
        frame.resize(loadBigEndian<std::uint32_t>(length.data()));
        if (!read(frame))
            return "closed";
        ByteVector opened(frame.size());
        const auto envelope = assembler_.push(channel_.open(frame, opened).value()).value();
        if (!envelope)
            return std::nullopt;
        const std::string payload(asText(envelope->subspan(core::envelopeHeaderLength)));
        // The payload has been copied by now, so the buffer can take the next reply.
        assembler_.reset();
        return payload;
    }

    std::string receive()
    {
        for (;;)
            if (auto reply = receiveChunk())
                return *reply;
    }

    std::string call(std::string_view request)
    {
        // Sends chunk 0 only, so the request must fit into one chunk together with its envelope
        // header.
        send(sealedChunk(envelopeOf(request), 0));
        return receive();
    }

private:
    void turn() { EXPECT_TRUE(host_.loop->pass(0)); }

    bool read(MutableBytes into)
    {
        while (!into.empty()) {
            const ssize_t count = ::recv(socket_.get(), into.data(), into.size(), 0);
            // Nothing to read is a failure only once the host has ended the connection. What it
            // sent before that is still read, as `count` is positive then.
            if (count <= 0 && ended_)
                return false;
            into = into.subspan(static_cast<std::size_t>(std::max<ssize_t>(count, 0)));
            turn();
        }
        return true;
    }

    Host& host_;
    FileDescriptor socket_;
    int hostSocket_ = -1;
    core::EndToEndChannel channel_ = endOf(core::ChannelDirection::FromInitiator);
    ByteVector reply_ = ByteVector(core::maximumEnvelope);
    // Writes into `reply_`, which has to be declared before it.
    core::ChunkAssembler assembler_{reply_};
    bool ended_ = false;
    // Last, so that it goes first, while `ended_`, which its callback sets, still exists.
    std::unique_ptr<Client> client_;
};

TEST(SealedWire, CarriesTheLargestRequestAndItsReplyWhileOthersAreServed)
{
    Host host;
    Connection large(host);
    Connection other(host);
    const std::string begin = R"({"id":"a","op":"host.search","data":")";
    // The 2 are the closing quote and brace, so the payload has exactly `largestRequest` bytes:
    // the largest that must still pass.
    const std::string data(largestRequest - begin.size() - 2, 'x');
    const ByteVector request = envelopeOf(begin + data + "\"}");
    const std::size_t count = core::directChunkCount(request).value();

    // Stops halfway, so that the other client's call falls between two chunks of one request.
    large.sendChunks(request, 0, count / 2);
    EXPECT_EQ(other.call(statusRequest), statusReply);
    large.sendChunks(request, count / 2, count);
    EXPECT_FALSE(large.receiveChunk()) << "more of the reply is to come";
    EXPECT_EQ(other.call(statusRequest), statusReply);
    EXPECT_TRUE(large.receive() == R"({"id":"a","ok":true,"data":")" + data + "\"}");
    EXPECT_EQ(large.call(statusRequest), statusReply);
}

TEST(SealedWire, EndsOnlyTheConnectionThatBreaksTheRules)
{
    Host host;
    Connection other(host);
    const ByteVector status = envelopeOf(statusRequest);
    // The header is taken off the payload, so header and payload fill three chunks to the last
    // byte.
    const ByteVector threeChunks = envelopeOf(std::string(3 * core::chunkDataLength - core::envelopeHeaderLength, ' '));

    // The first two cases send a length and no record: 0, 4, 0, 1 is 4 * 65,536 + 1 = 262,145, and
    // 0, 0, 0, 32 is 32. The connection has to end on the length alone.
    const std::pair<const char*, std::function<void(Connection&)>> cases[] = {
        {"a record that is too long", [](Connection& client) { client.send(std::array<Byte, 4>{0, 4, 0, 1}); }},
        {"a record that is too short", [](Connection& client) { client.send(std::array<Byte, 4>{0, 0, 0, 32}); }},
        {"a chunk that is late",
         [&](Connection& client) {
             client.sendChunks(threeChunks, 0, 1);
             // Milliseconds: the second chunk comes exactly ten seconds after the first, which the
             // deadline still allows. One more makes the third late.
             host.clock.advance(10'000);
             client.sendChunks(threeChunks, 1, 2);
             EXPECT_FALSE(client.ended()) << "in time, just so";
             host.clock.advance(1);
             client.sendChunks(threeChunks, 2, 3);
         }},
        {"a chunk out of turn",
         [&](Connection& client) {
             client.sendChunks(threeChunks, 0, 1);
             client.sendChunks(threeChunks, 2, 3);
         }},
        {"a request before the last one's reply",
         [&](Connection& client) {
             // Both records go out in one piece, so the second lies unread in the socket when the
             // host begins its reply, and there `send` comes upon it.
             ByteVector both = client.sealedChunk(status, 0);
             append(both, client.sealedChunk(status, 0));
             client.send(both);
         }},
        {"a record that came before",
         [&](Connection& client) {
             const ByteVector record = client.sealedChunk(status, 0);
             client.send(record);
             EXPECT_EQ(client.receive(), statusReply);
             client.send(record);
         }},
        {"a record that was changed",
         [&](Connection& client) {
             ByteVector record = client.sealedChunk(status, 0);
             // The length in front stays right, so the record is taken in whole and only opening
             // it can show the change.
             record.back() ^= 1;
             client.send(record);
         }},
        {"an envelope that is too long",
         [](Connection& client) { client.sendChunks(envelopeOf(std::string(largestRequest + 1, ' ')), 0, 1); }},
        {"an envelope that is no request",
         [](Connection& client) { client.sendChunks(envelopeOf(statusRequest, 2), 0, 1); }},
        {"a message that only the host sends",
         [](Connection& client) {
             // Properly sealed, so it opens without error and is turned away for its kind.
             client.send(client.sealed(core::ChannelMessage{core::ChannelMessageKind::Ping, 1}.encode()));
         }},
        {"the channel's end", [](Connection& client) { client.send(client.sealed({})); }},
    };
    for (const auto& [name, misbehave] : cases) {
        // Each case gets a fresh connection, while `other` lives through all of them and is asked
        // after each.
        Connection client(host);
        misbehave(client);
        EXPECT_TRUE(client.ended()) << name;
        EXPECT_EQ(other.call(statusRequest), statusReply) << name;
    }
}

} // namespace
} // namespace korvo::host
