/*
 * Accepts one connection, answers its first record with TestHost::answer, and from then on opens
 * and decodes record after record. An acknowledgement moves acknowledged_ forward; a chunk goes to
 * the assembler, and once an envelope is whole its reply is sealed and written chunk by chunk.
 * Sending and reading share one thread: a sender that has to wait for room calls step() itself, so
 * take() can run inside take().
 */
#include "core/testing/TestHost.h"
#include "tests/channel/Wire.h"

#include <string_view>

// The host's end: answers every request envelope with one of kind 2 that says the same. "relay" as its argument makes
// it wait for acknowledgements. In the end it tells how many records were on the way at once.

using namespace korvo;
using namespace korvo::core;

namespace {

template <class Value>
Value must(Result<Value> result)
{
    if (!result)
        wire::require(false, errorName(result.error()).data());
    return std::move(*result);
}

class Host {
public:
    Host(wire::Connection& connection, TestHost& channel) : connection_(connection), host_(channel) {}

    // Until the client closes the channel.
    void serve()
    {
        while (step()) {
        }
    }

    std::uint64_t mostUnderWay() const { return mostUnderWay_; }

private:
    bool step()
    {
        wire::require(connection_.readMessage(record_), "a record");
        const ByteVector opened = must(host_.open(record_));
        const ChannelMessage message = must(ChannelMessage::decode(opened));
        if (message.kind == ChannelMessageKind::Acknowledgement)
            acknowledged_ = message.value;
        else if (message.kind == ChannelMessageKind::Chunk)
            take(opened);
        return message.kind != ChannelMessageKind::Close;
    }

    void take(Bytes chunk)
    {
        const auto envelope = must(assembler_.push(chunk));
        if (!envelope)
            return;
        EnvelopeView view = must(decodeEnvelopeFrame(*envelope));
        view.kind = 2;
        ByteVector reply(envelope->size());
        must(encodeEnvelope(view, reply));
        // Must come before the loop: step() in there may push chunks of the next envelope into
        // this same assembler.
        assembler_.reset();

        for (std::uint16_t chunkIndex = 0; chunkIndex < must(directChunkCount(reply)); ++chunkIndex) {
            // Eight unacknowledged records are the limit on a relayed way. With sent_ at 8 and
            // acknowledged_ at 0 it reads on; an acknowledgement of 3 leaves 5 under way and room
            // for three more.
            while (host_.relayRoute && sent_ - acknowledged_ == 8)
                step();
            connection_.writeMessage(must(host_.sealChunk(reply, chunkIndex)));
            // Counts the record just written, too.
            mostUnderWay_ = std::max(mostUnderWay_, ++sent_ - acknowledged_);
        }
    }

    wire::Connection& connection_;
    TestHost& host_;
    ByteVector record_;
    // Declared before assembler_, which is built on it.
    ByteVector buffer_ = ByteVector(maximumEnvelope);
    ChunkAssembler assembler_{buffer_};
    std::uint64_t sent_ = 0;
    std::uint64_t acknowledged_ = 0;
    std::uint64_t mostUnderWay_ = 0;
};

} // namespace

int main(int count, char** arguments)
{
    TestHost host;
    host.id = {wire::hostId};
    host.invitation = Secret<32>(wire::invitationKey);
    if (count > 1 && std::string_view(arguments[1]) == "relay")
        host.relayRoute = wire::route;

    wire::Connection connection(wire::acceptOne(hexText(host.publicKey()).c_str()));
    ByteVector first;
    wire::require(connection.readMessage(first), "a first record");
    connection.writeMessage(must(host.answer(first)));
    Host server(connection, host);
    server.serve();
    std::printf("%ju under way\n", static_cast<std::uintmax_t>(server.mostUnderWay()));
}
