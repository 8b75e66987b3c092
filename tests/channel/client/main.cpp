/*
 * Opens a channel to the host, directly or through a relay, and exchanges two envelopes over it.
 * `main` turns the arguments into options and picks a `Carrier`, which moves sealed records;
 * `Client` does the handshake in its constructor and then seals and opens envelopes in chunks.
 * `exchange` sends a request and compares the reply with it. The first failed call ends the
 * program with exit code 1, which is how the test learns of it.
 */
#include "core/korvo_core.h"
#include "tests/channel/Wire.h"

#include <sys/random.h>

#include <algorithm>
#include <memory>
#include <string_view>

// The client's end, made of nothing but the exported C functions, as the app's is:
//
//     channel-client PORT HOST-KEY [relay] [invitation] [generation]
//
// It sends the smallest and the largest envelope, and wants each back.

namespace {

using wire::Byte;
using wire::require;

void must(korvo_status status, const char* what)
{
    if (status != KORVO_SUCCESS)
        std::fprintf(stderr, "status %u\n", status);
    require(status == KORVO_SUCCESS, what);
}

// Returns 0 for success. Fewer bytes than asked for count as a failure, so a partly filled buffer
// is never taken for a random one.
int32_t drawRandom(void*, uint8_t* buffer, size_t length)
{
    return getrandom(buffer, length, 0) == static_cast<ssize_t>(length) ? 0 : 1;
}

// How records reach the host, and its records the client.
class Carrier {
public:
    explicit Carrier(int port) : connection_(wire::connectTo(port)) {}
    virtual ~Carrier() = default;
    virtual void send(std::span<const Byte> record) = 0;
    // The view points into `received_`, which the next call overwrites, so a record has to be used
    // before another is received.
    virtual std::span<const Byte> receive() = 0;

protected:
    wire::Connection connection_;
    std::vector<Byte> received_;
};

class DirectCarrier final : public Carrier {
public:
    using Carrier::Carrier;

    void send(std::span<const Byte> record) override { connection_.writeMessage(record); }

    std::span<const Byte> receive() override
    {
        std::array<Byte, 4> prefix;
        size_t length = 0;
        require(connection_.read(prefix), "a record");
        must(korvo_direct_record_length(prefix.data(), &length), "a record's length");
        received_.resize(length);
        require(connection_.read(received_), "a record");
        return received_;
    }
};

// Batches, when the planner says so. Its clock is ours: whoever waits is at once where the waiting ends.
class RelayCarrier final : public Carrier {
public:
    // The planner's state lives in 64-bit words to be aligned for them; `size()` turns their
    // number back into bytes for the C calls.
    RelayCarrier(int port, const Byte* session)
        : Carrier(port), session_(session), planner_(korvo_relay_egress_size() / 8)
    {
        must(korvo_relay_egress_init(planner_.data(), size(), now_, KORVO_EGRESS_WEBSOCKET), "a planner");
    }

    void send(std::span<const Byte> record) override
    {
        korvo_plan_token ticket;
        must(korvo_relay_egress_offer(planner_.data(), size(), session_, record.data(), record.size(), &ticket),
             "a turn");
        korvo_relay_egress_plan_record plan = planned();
        // Nothing else moves the clock, so the deadline can be checked exactly: the first record
        // is offered at 1,000,000,000 and due at 1,050,000,000, and the next one is offered at
        // that time.
        require(plan.action == KORVO_EGRESS_WAIT && plan.deadline == now_ + 50'000'000, "a wait of 50 ms");
        now_ = plan.deadline;
        plan = planned();
        require(plan.action == KORVO_EGRESS_SEND && plan.count == 1 && plan.tickets[0].id == ticket.id, "our turn");

        // The whole vector is sent and `written` is not consulted, so the record's length plus
        // four has to be just what a batch of one record fills.
        std::vector<Byte> batch(record.size() + 4);
        size_t written = 0;
        must(korvo_relay_batch_encode(record.data(), record.size(), batch.data(), batch.size(), &written), "a batch");
        connection_.writeMessage(batch);
        must(korvo_relay_egress_complete(planner_.data(), size(), plan.batch.owner, plan.batch.id), "a sent batch");
    }

    std::span<const Byte> receive() override
    {
        // A batch may hold several records, so `batch_` and `index_` last from call to call. With
        // two records, two calls return index 0 and 1; the third finds length 0 at index 2, reads
        // the next batch and starts again at 0.
        for (;; index_ = 0) {
            size_t length = 0;
            received_.resize(262'144);
            if (!batch_.empty())
                must(korvo_relay_batch_frame(batch_.data(), batch_.size(), index_++, received_.data(), received_.size(),
                                             &length), "a record of a batch");
            if (length != 0)
                return std::span(received_).first(length);
            require(connection_.readMessage(batch_), "a batch");
        }
    }

private:
    size_t size() const { return planner_.size() * 8; }

    korvo_relay_egress_plan_record planned()
    {
        korvo_relay_egress_plan_record plan;
        must(korvo_relay_egress_plan(planner_.data(), size(), now_, 1, &plan), "a plan");
        return plan;
    }

    // Points into the options in `main`, which are declared before the carrier and so outlive it.
    const Byte* session_;
    std::vector<std::uint64_t> planner_;
    std::uint64_t now_ = 1'000'000'000;
    std::vector<Byte> batch_;
    std::uint32_t index_ = 0;
};

class Client {
public:
    Client(const korvo_remote_client_options& options, Carrier& carrier)
        : carrier_(carrier), state_(korvo_remote_client_size() / 8)
    {
        // The library keeps the pointer to `assembly_`: `receive` finds envelopes there without
        // passing it again. The vector must therefore not be resized while the client is in use.
        must(korvo_remote_client_init(state_.data(), state_.size() * 8, &options, assembly_.data(), assembly_.size()),
             "a client");
        size_t written = 0;
        must(korvo_remote_client_first(state_.data(), record_.data(), record_.size(), &written), "a first record");
        carrier_.send(std::span(record_).first(written));

        const auto answer = carrier_.receive();
        std::array<Byte, 32> mailboxReply;
        uint32_t hasReply = 0;
        must(korvo_remote_client_accept(state_.data(), answer.data(), answer.size(), mailboxReply.data(), &hasReply),
             "an answer");
        // Flag 2 marks the relay, so the right side is 1 with it and 0 on a direct connection.
        require(hasReply == (options.flags & 2) / 2, "a mailbox reply through the relay alone");
    }

    // Still sends a last record, so the carrier must be alive here. A failed `require` leaves
    // through `std::exit`, which does not run this for the client in `main`.
    ~Client()
    {
        size_t written = 0;
        must(korvo_remote_client_close(state_.data(), record_.data(), record_.size(), &written), "an end");
        carrier_.send(std::span(record_).first(written));
        korvo_remote_client_deinit(state_.data());
    }

    void send(std::span<const Byte> envelope)
    {
        uint16_t chunks = 0;
        must(korvo_direct_chunk_count(envelope.data(), envelope.size(), &chunks), "chunks");
        for (uint16_t chunk = 0; chunk < chunks; ++chunk) {
            size_t written = 0;
            // Each call gets the whole envelope and the number of the chunk to seal. `record_` is
            // used again for each, so a record is sent before the next is sealed.
            must(korvo_remote_client_seal(state_.data(), envelope.data(), envelope.size(), chunk, record_.data(),
                                          record_.size(), &written), "a sealed chunk");
            carrier_.send(std::span(record_).first(written));
        }
    }

    std::vector<Byte> receive()
    {
        for (;;) {
            const auto record = carrier_.receive();
            std::array<Byte, 289> reply;
            uint32_t hasEnvelope = 0;
            uint32_t event = 0;
            size_t envelopeLength = 0;
            size_t replyLength = 0;
            must(korvo_remote_client_receive(state_.data(), record.data(), record.size(), work_.data(), work_.size(),
                                             &hasEnvelope, &envelopeLength, reply.data(), reply.size(), &replyLength,
                                             &event), "a record that opens");
            // The reply goes out before the envelope is looked at, so it is not lost when the same
            // record also completes an envelope. A record may bring neither, and then the loop
            // goes on.
            if (event == KORVO_CHANNEL_REPLY)
                carrier_.send(std::span(reply).first(replyLength));
            if (hasEnvelope) {
                const auto begin = assembly_.begin();
                // Copied out first, because the reset gives `assembly_` over to the next envelope.
                std::vector<Byte> envelope(begin, begin + static_cast<std::ptrdiff_t>(envelopeLength));
                must(korvo_remote_client_reset(state_.data()), "room for the next envelope");
                return envelope;
            }
        }
    }

private:
    Carrier& carrier_;
    std::vector<std::uint64_t> state_;
    // Room for exactly the largest envelope that `main` sends: a body of 2,101,248 bytes and the
    // 32 that `exchange` adds.
    std::vector<Byte> assembly_ = std::vector<Byte>(2'101'280);
    std::vector<Byte> work_ = std::vector<Byte>(262'144);
    std::vector<Byte> record_ = std::vector<Byte>(262'144);
};

void exchange(Client& client, std::size_t bodyLength)
{
    std::vector<Byte> body(bodyLength);
    // Repeats the phrase without its terminating zero: it has 37 characters, so byte 37 is its
    // first letter again.
    for (std::size_t i = 0; i < bodyLength; ++i)
        body[i] = static_cast<Byte>(wire::confidential[i % (sizeof wire::confidential - 1)]);
    korvo_envelope request{.kind = 1, .correlation = {1, 2, 3}, .body = body.data(), .body_length = body.size()};
    std::vector<Byte> bytes(bodyLength + 32);
    size_t written = 0;
    must(korvo_envelope_encode(&request, bytes.data(), bytes.size(), &written), "an envelope");
    client.send(bytes);

    const std::vector<Byte> received = client.receive();
    korvo_envelope reply;
    must(korvo_envelope_decode(received.data(), received.size(), &reply), "a reply");
    require(reply.kind == 2 && std::ranges::equal(reply.correlation, request.correlation) &&
                std::ranges::equal(std::span(reply.body, reply.body_length), body),
            "the reply to this request");
}

} // namespace

int main(int count, char** arguments)
{
    const auto has = [&](std::string_view option) {
        return std::find(arguments + 3, arguments + count, option) != arguments + count;
    };

    korvo_remote_client_options options{};
    options.abi = korvo_abi_version();
    options.fixed_one = 1;
    options.random = drawRandom;
    std::ranges::copy(wire::hostId, options.host_id);
    // Two hex digits make one byte, so "0aff" starts the key with 10 and 255.
    for (std::size_t i = 0; i < sizeof options.host_key; ++i)
        std::sscanf(arguments[2] + 2 * i, "%2hhx", &options.host_key[i]);
    require(drawRandom(nullptr, options.local_secret, sizeof options.local_secret) == 0 &&
                drawRandom(nullptr, options.session_id, sizeof options.session_id) == 0,
            "random bytes");
    if (has("invitation")) {
        options.flags |= 1;
        options.has_psk = 1;
        options.invitation_id[0] = 1;
        std::ranges::copy(wire::invitationKey, options.psk);
    }
    if (has("generation")) {
        options.generation_serial = 2;
        options.generation_id[0] = 3;
    }
    const int port = std::atoi(arguments[1]);
    std::unique_ptr<Carrier> carrier;
    if (has("relay")) {
        options.flags |= 2;
        std::ranges::copy(wire::route, options.relay_route);
        carrier = std::make_unique<RelayCarrier>(port, options.session_id);
    } else {
        carrier = std::make_unique<DirectCarrier>(port);
    }
    // Declared after the carrier and so destroyed before it, as its closing record needs the
    // connection.
    Client client(options, *carrier);
    // An empty body first, an envelope of 32 bytes. The second exchange uses the same client, so
    // it also depends on the reset after the first reply.
    exchange(client, 0);
    exchange(client, 2'101'248);
}
