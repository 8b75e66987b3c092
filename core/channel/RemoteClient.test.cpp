/*
 * Runs a client and a TestHost against each other in memory, handing the records of one to the
 * other. The Client fixture owns the buffers that the C calls work on and keeps the results of the
 * last call in its fields. A test builds it for a host, may alter its options, runs the handshake
 * with connect, and then seals or receives. After a failure or an end, the tests search the
 * fixture's buffers for keys and plaintext, since a status alone wouldn't show that the channel
 * was wiped.
 */
#include "core/channel/RemoteClient.h"

#include "core/CallFrame.h"
#include "core/StateSizes.h"
#include "core/testing/TestHost.h"

#include <gmock/gmock.h>

#include <algorithm>

// Everything here goes through the C interface, against a host made from the C++ classes.
namespace korvo::core {
namespace {

using testing::ElementsAreArray;

// Predictable randomness: the ephemeral private key becomes 32 bytes of 7, a pattern that a later
// test searches for. Returning 0 reports success to init.
int32_t drawSevens(void*, uint8_t* buffer, size_t length)
{
    std::fill_n(buffer, length, uint8_t{7});
    return 0;
}

// The three switches are independent of each other, so the numbers 0 to 7 cover their
// combinations.
struct Setting {
    bool relay = false;
    bool invitation = false;
    bool generation = false;
};

// The state records the address at which it was begun, so a fixture has to stay in place after
// init.
class Client {
public:
    // Only fills in the options. Init is a separate step, so that a test can spoil an option or a
    // buffer first.
    explicit Client(const TestHost& host, Setting setting = {}) : options(optionsFor(host, setting)) {}
    // Also runs for clients that never began or have already ended. Deinit finds no state in their
    // memory then and does nothing.
    ~Client() { korvo_remote_client_deinit(state()); }

    // Static, so that a fixture can be given options for another host later on.
    static korvo_remote_client_options optionsFor(const TestHost& host, Setting setting)
    {
        // Starting from zeros matters: init takes a nonzero route or generation id as present, and
        // refuses it without its flag or serial.
        korvo_remote_client_options options{};
        options.abi = korvo_abi_version();
        options.fixed_one = 1;
        options.random = drawSevens;
        std::ranges::fill(options.local_secret, uint8_t{11});
        std::ranges::copy(host.publicKey(), options.host_key);
        std::ranges::copy(host.id.value, options.host_id);
        std::ranges::fill(options.session_id, uint8_t{12});
        // The flag, has_psk, and an id other than zero belong together. Init refuses an invitation
        // that lacks one of them.
        if (setting.invitation) {
            options.flags |= 1;
            options.has_psk = 1;
            std::ranges::copy(host.invitation.bytes(), options.psk);
            std::ranges::fill(options.invitation_id, uint8_t{13});
        }
        // The route is accepted only together with flag 2, and flag 2 only with a route.
        if (setting.relay) {
            options.flags |= 2;
            std::ranges::copy(host.relayRoute.value(), options.relay_route);
        }
        // Serial and id have to be both set or both zero.
        if (setting.generation) {
            options.generation_serial = 3;
            std::ranges::fill(options.generation_id, uint8_t{14});
        }
        return options;
    }

    korvo_status init()
    {
        // Takes the current size of the assembly vector, while the state's memory always has its
        // full length.
        return korvo_remote_client_init(state(), memory.size(), &options, assembly.data(), assembly.size());
    }

    korvo_status first() { return korvo_remote_client_first(state(), output.data(), output.size(), &written); }

    korvo_status accept(Bytes record)
    {
        return korvo_remote_client_accept(state(), record.data(), record.size(), mailboxReply.data(), &hasReply);
    }

    korvo_status seal(Bytes envelope, std::uint16_t chunk)
    {
        // The output capacity is the vector's size, so a test shrinks the vector to leave no room
        // for the record.
        return korvo_remote_client_seal(state(), envelope.data(), envelope.size(), chunk, output.data(), output.size(),
                                        &written);
    }

    korvo_status receive(Bytes record)
    {
        // The envelope itself isn't among the results: it stays in the assembly buffer, and only
        // its length is reported.
        return korvo_remote_client_receive(state(), record.data(), record.size(), work.data(), work.size(),
                                           &hasEnvelope, &envelopeLength, reply.data(), reply.size(), &replyLength,
                                           &event);
    }

    korvo_status close() { return korvo_remote_client_close(state(), output.data(), output.size(), &written); }

    // All of the handshake.
    void connect(TestHost& host)
    {
        // A failed ASSERT leaves this function but not the test that called it.
        ASSERT_EQ(init(), 0u);
        ASSERT_EQ(first(), 0u);
        // With a route, the opening lies 17 bytes into the record instead of at its start, so the
        // record is converted before the host reads it.
        const auto answer = host.answer(host.relayRoute ? asDirectRecord(sent()).value() : sent());
        ASSERT_TRUE(answer) << errorName(answer.error());
        ASSERT_EQ(accept(*answer), 0u);
    }

    void* state() { return memory.data(); }
    // A copy, so that a record survives the next call that writes to the same output.
    ByteVector sent() const { return {output.begin(), output.begin() + static_cast<std::ptrdiff_t>(written)}; }
    // A view of the assembly buffer, which holds the envelope only until reset or the end of the
    // channel.
    Bytes envelope() const { return Bytes(assembly).first(envelopeLength); }

    // Searches the state and the three buffers that may hold secrets or plaintext. The options are
    // left out on purpose: they keep their keys for the whole test and would always match.
    bool remembers(Bytes secret) const
    {
        // Finds the secret only if it lies in one piece within a single buffer.
        const auto isIn = [&](Bytes place) { return asText(place).find(asText(secret)) != std::string_view::npos; };
        return isIn(memory) || isIn(assembly) || isIn(work) || isIn(reply);
    }

    korvo_remote_client_options options;
    // Init refuses memory that isn't aligned to 8 bytes.
    alignas(8) std::array<Byte, stateSize::remoteClient> memory{};
    // The largest assembly buffer that init accepts; one byte more is refused.
    ByteVector assembly = ByteVector(maximumEnvelope);
    ByteVector work = ByteVector(maximumChannelFrame);
    ByteVector output = ByteVector(maximumChannelFrame);
    // Exactly the length of a reply, RemoteClient::closingRecord.
    std::array<Byte, 289> reply{};
    std::array<Byte, 32> mailboxReply{};
    // The results start at 9, which no test expects of them, so a 0 after a call was really
    // written by it.
    std::uint32_t hasReply = 9, hasEnvelope = 9, event = 9;
    std::size_t written = 9, envelopeLength = 9, replyLength = 9;
};

// The route is what makes connect convert the client's first record, and optionsFor copies it when
// the relay is asked for.
TestHost relayedHost()
{
    TestHost host;
    host.relayRoute = {'r', 'o', 'u', 't', 'e'};
    return host;
}

// 30 characters, so a payload has to be at least that long to contain the text once. Tests that
// search for it use 40 or 200,000 bytes.
constexpr std::string_view confidential = "what nobody else may ever read";

// Fills the payload with the confidential text over and over. Equal arguments give equal
// envelopes, so chunks made by separate calls still belong together, while another kind makes a
// different envelope of the same size.
ByteVector envelopeOf(std::size_t payloadLength, Byte kind = 1)
{
    ByteVector payload(payloadLength);
    for (std::size_t i = 0; i < payloadLength; ++i)
        payload[i] = static_cast<Byte>(confidential[i % confidential.size()]);
    ByteVector envelope(envelopeHeaderLength + payloadLength);
    encodeEnvelope({.payload = payload, .kind = kind, .correlation = {{1, 2, 3}}}, envelope).value();
    return envelope;
}

TEST(RemoteClient, CarriesTheSmallestAndTheLargestEnvelopeBothWays)
{
    // The bits of the number choose the setting: 5 is binary 101, thus relay and generation
    // without an invitation.
    for (int number = 0; number < 8; ++number) {
        const Setting setting{
            .relay = (number & 1) != 0, .invitation = (number & 2) != 0, .generation = (number & 4) != 0};
        SCOPED_TRACE(number);
        TestHost host = setting.relay ? relayedHost() : TestHost();
        Client client(host, setting);
        client.connect(host);
        EXPECT_EQ(client.hasReply, setting.relay);
        // Without the relay, accept still writes the 32 bytes, as zeros.
        EXPECT_THAT(client.mailboxReply, ElementsAreArray(setting.relay ? host.mailboxReply : ByteVector(32)));

        ByteVector hostBuffer(maximumEnvelope);
        ChunkAssembler assembler(hostBuffer);
        // The empty payload and the largest one are the two ends of what an envelope can carry.
        for (const ByteVector& envelope : {envelopeOf(0), envelopeOf(maximumEnvelopePayload)}) {
            std::uint16_t chunks = 0;
            ASSERT_EQ(korvo_direct_chunk_count(envelope.data(), envelope.size(), &chunks), 0u);
            std::optional<Bytes> received;
            for (std::uint16_t chunk = 0; chunk < chunks; ++chunk) {
                ASSERT_EQ(client.seal(envelope, chunk), 0u);
                // Holds the envelope only after the last chunk. Earlier pushes overwrite it with
                // an empty optional.
                received = assembler.push(host.open(client.sent()).value()).value();
            }
            EXPECT_TRUE(std::ranges::equal(received.value(), envelope));
            // The host's assembler needs room for the second envelope, just as the client does
            // below.
            assembler.reset();

            for (std::uint16_t chunk = 0; chunk < chunks; ++chunk) {
                ASSERT_EQ(client.receive(host.sealChunk(envelope, chunk).value()), 0u);
                // The envelope has to appear with the last chunk and not before: with three
                // chunks, the flag is 0, 0 and 1.
                EXPECT_EQ(client.hasEnvelope, chunk + 1 == chunks);
            }
            EXPECT_TRUE(std::ranges::equal(client.envelope(), envelope));
            // Without this, the first chunk of the next envelope would end the channel.
            EXPECT_EQ(korvo_remote_client_reset(client.state()), 0u);
        }
    }
}

TEST(RemoteClient, OpensWithRecordsOfTheAgreedForm)
{
    TestHost host = relayedHost();
    // A generation adds 80 bytes, 273 instead of 193. The relay leaves the length alone and only
    // moves the opening from offset 0 to 17.
    for (const auto& [setting, length, opening] :
         {std::tuple(Setting{}, 193u, 0u), std::tuple(Setting{.generation = true}, 273u, 0u),
          std::tuple(Setting{.relay = true}, 193u, 17u),
          std::tuple(Setting{.relay = true, .generation = true}, 273u, 17u)}) {
        Client client(host, setting);
        ASSERT_EQ(client.init(), 0u);
        ASSERT_EQ(client.first(), 0u);
        EXPECT_EQ(client.written, length);
        EXPECT_EQ(asText(client.sent()).substr(opening, 4), "KRVD");
        // The first record can be made just once for each client.
        EXPECT_EQ(client.first(), KORVO_BAD_STATE);
    }
}

TEST(RemoteClient, RefusesInconsistentOptions)
{
    using Options = korvo_remote_client_options;
    const struct {
        const char* what;
        // Gets options that are sound as they stand, so that what the change spoils decides the
        // outcome.
        void (*change)(Options&);
        // The number tells which step of init refused: 1 comes from comparing the options with
        // each other, 9 from drawing the ephemeral key, and 11 from RemoteClient::check, which
        // runs last.
        korvo_status status;
    } cases[] = {
        {"as it is", [](Options&) {}, 0},
        {"another interface", [](Options& options) { options.abi = 2; }, 1},
        {"the reserved byte", [](Options& options) { options.reserved = 1; }, 1},
        {"an unknown flag", [](Options& options) { options.flags = 4; }, 1},
        {"the fixed byte", [](Options& options) { options.fixed_one = 0; }, 1},
        {"a key without an invitation",
         [](Options& options) {
             options.flags = 2;
             options.has_psk = 1;
         },
         1},
        {"an invitation without a key", [](Options& options) { options.flags = 1; }, 1},
        {"a serial without a generation", [](Options& options) { options.generation_serial = 1; }, 1},
        {"a generation without a serial", [](Options& options) { options.generation_id[3] = 1; }, 1},
        {"a route on a direct connection", [](Options& options) { options.relay_route[0] = 1; }, 1},
        {"no route through the relay", [](Options& options) { options.flags = 2; }, 1},
        {"no randomness", [](Options& options) { options.random = nullptr; }, 1},
        {"failing randomness", [](Options& options) { options.random = [](void*, uint8_t*, size_t) { return 1; }; }, 9},
        {"zeros for randomness", [](Options& options) { options.random = [](void*, uint8_t*, size_t) { return 0; }; },
         9},
        {"no session", [](Options& options) { std::ranges::fill(options.session_id, uint8_t{0}); }, 11},
        {"no host", [](Options& options) { std::ranges::fill(options.host_id, uint8_t{0}); }, 11},
        {"an id without an invitation", [](Options& options) { options.invitation_id[0] = 1; }, 11},
        {"an invitation without an id", [](Options& options) { options.flags = options.has_psk = 1; }, 11},
    };
    const TestHost host;
    for (const auto& each : cases) {
        SCOPED_TRACE(each.what);
        Client client(host);
        each.change(client.options);
        EXPECT_EQ(client.init(), each.status);
        // Init wipes the memory before it looks at the options, so a refusal leaves no state there
        // for the next call to find.
        EXPECT_EQ(client.first(), each.status == 0 ? KORVO_SUCCESS : KORVO_BAD_STATE);
    }
}

TEST(RemoteClient, RefusesUnsuitableMemory)
{
    const TestHost host;
    Client client(host);
    // Leaves the memory's start and both lengths open, so that one of them at a time can be wrong.
    const auto init = [&](std::size_t offset, std::size_t length, std::size_t assemblyLength) {
        return korvo_remote_client_init(client.memory.data() + offset, length, &client.options, client.assembly.data(),
                                        assemblyLength);
    };
    EXPECT_EQ(init(0, stateSize::remoteClient - 1, 32), KORVO_INVALID_ARGUMENT);
    // Aligned to 4 bytes only. The length would reach past the array here, but init returns before
    // it touches the memory.
    EXPECT_EQ(init(4, stateSize::remoteClient, 32), KORVO_INVALID_ARGUMENT);
    // One byte under the smallest assembly buffer, and below one byte over the largest. Both pass
    // as memory and are refused by RemoteClient::check, hence the other status.
    EXPECT_EQ(init(0, stateSize::remoteClient, 31), KORVO_TOO_SHORT);
    // Makes the buffer really that long, so that the length alone is at fault.
    client.assembly.resize(maximumEnvelope + 1);
    EXPECT_EQ(init(0, stateSize::remoteClient, maximumEnvelope + 1), KORVO_TOO_SHORT);
    // The assembly buffer would lie within the state itself.
    EXPECT_EQ(korvo_remote_client_init(client.state(), client.memory.size(), &client.options, client.memory.data(), 64),
              KORVO_INVALID_ARGUMENT);
    // A null pointer is refused when a length comes with it.
    EXPECT_EQ(korvo_remote_client_init(client.state(), client.memory.size(), &client.options, nullptr, 64),
              KORVO_INVALID_ARGUMENT);
}

// Refused arguments change nothing: the same call works afterwards.
TEST(RemoteClient, OutlivesCallsThatAreRefused)
{
    TestHost host;
    Client client(host);
    client.connect(host);
    const ByteVector envelope = envelopeOf(5);
    std::size_t written = 9;
    void* const state = client.state();
    Byte* const output = client.output.data();

    EXPECT_EQ(korvo_remote_client_seal(state, envelope.data(), envelope.size(), 0, output, 512, nullptr), 1u);
    EXPECT_EQ(korvo_remote_client_seal(nullptr, envelope.data(), envelope.size(), 0, output, 512, &written), 1u);
    // The length is set to 0 before the state is looked up, so even a call without a state leaves
    // no old value behind.
    EXPECT_EQ(written, 0u);
    // One byte at a null address.
    EXPECT_EQ(korvo_remote_client_seal(state, nullptr, 1, 0, output, 512, &written), 1u);
    // The envelope would be the last of the 512 output bytes.
    EXPECT_EQ(korvo_remote_client_seal(state, output + 511, 1, 0, output, 512, &written), 1u) << "overlap";
    // A range of this length would run past the end of the address space.
    EXPECT_EQ(korvo_remote_client_seal(state, envelope.data(), envelope.size(), 0, output, SIZE_MAX, &written), 1u);
    // The output would lie inside the client's own state.
    EXPECT_EQ(korvo_remote_client_seal(state, envelope.data(), envelope.size(), 0, client.memory.data() + 900, 4,
                                       &written), 1u);
    // The assembly buffer belongs to the client until it ends, so it can't serve as the input of
    // seal.
    EXPECT_EQ(korvo_remote_client_seal(state, client.assembly.data(), 32, 0, output, 512, &written), 1u);
    // One byte too few for the 289 of the closing record. Unlike seal without room, this doesn't
    // end the channel, as the successful close further down shows.
    EXPECT_EQ(korvo_remote_client_close(state, output, 288, &written), KORVO_TOO_SHORT);
    EXPECT_EQ(korvo_remote_client_reset(state), KORVO_BAD_STATE) << "nothing was delivered";
    EXPECT_EQ(client.first(), KORVO_BAD_STATE);
    EXPECT_EQ(client.accept(envelope), KORVO_BAD_STATE);

    // Given to receive twice. Had the refused first call counted it as received, the second would
    // report a repeated record.
    const ByteVector record = host.sealChunk(envelope, 0).value();
    EXPECT_EQ(korvo_remote_client_receive(state, record.data(), record.size(), client.work.data(), client.work.size(),
                                          &client.hasEnvelope, &client.envelopeLength, client.reply.data(), 288,
                                          &client.replyLength, &client.event), KORVO_TOO_SHORT);

    // The bytes are the same, but the header names the address of the original.
    auto copy = client.memory;
    EXPECT_EQ(korvo_remote_client_close(copy.data(), output, 512, &written), KORVO_BAD_STATE) << "a copied state";

    EXPECT_EQ(client.seal(envelope, 0), 0u);
    EXPECT_EQ(client.receive(record), 0u);
    EXPECT_EQ(client.hasEnvelope, 1u);
    // The search has to succeed while the channel is open; otherwise its failure after the close
    // would prove nothing.
    EXPECT_TRUE(client.remembers(envelope));
    EXPECT_EQ(client.close(), 0u);
    EXPECT_EQ(client.written, 289u);
    // The closing record is sealed like others and decrypts to nothing.
    EXPECT_THAT(host.open(client.sent()).value(), testing::IsEmpty());
    EXPECT_EQ(client.seal(envelope, 0), KORVO_BAD_STATE);
    EXPECT_FALSE(client.remembers(envelope));
    // The key that the host receives with is the one the client seals with.
    EXPECT_FALSE(client.remembers(host.channel.receiveKey));
}

// Once the work itself has begun, whatever keeps it from being done ends the channel.
TEST(RemoteClient, EndsWithWorkThatFails)
{
    const ByteVector envelope = envelopeOf(5);
    ByteVector unlike = envelope;
    // A header with a changed first byte is no longer taken for an envelope.
    unlike[0] ^= 1;
    ByteVector huge = envelope;
    // Only the length in the header grows, to one more than allowed. The buffer still holds 5
    // bytes of payload, so the refusal rests on the header's word.
    storeBigEndian<std::uint32_t>(huge.data() + 8, maximumEnvelopePayload + 1);
    const struct {
        const char* what;
        korvo_status (*work)(Client& client, Bytes bytes);
        // Left empty by the case that wants the host's record, which exists only after the
        // handshake. The loop then passes that record instead.
        ByteVector bytes;
        korvo_status status;
    } cases[] = {
        {"no whole header", [](Client& client, Bytes bytes) { return client.seal(bytes.first(31), 0); }, envelope, 2},
        {"no envelope", [](Client& client, Bytes bytes) { return client.seal(bytes, 0); }, unlike, 11},
        {"too large an envelope", [](Client& client, Bytes bytes) { return client.seal(bytes, 0); }, huge, 6},
        {"a chunk that isn't there", [](Client& client, Bytes bytes) { return client.seal(bytes, 1); }, envelope, 11},
        {"no room for the record",
         [](Client& client, Bytes bytes) {
             // One byte less than the 289 that the record takes.
             client.output.resize(288);
             return client.seal(bytes, 0);
         },
         envelope, 2},
        {"no room to work",
         [](Client& client, Bytes record) {
             // Too short for what the record decrypts to.
             client.work.resize(255);
             return client.receive(record);
         },
         {}, 2},
    };
    for (const auto& each : cases) {
        SCOPED_TRACE(each.what);
        TestHost host;
        Client client(host);
        client.connect(host);
        // Made before the failing work and sound in itself, so that its refusal afterwards can
        // only come from the closed channel.
        const ByteVector record = host.sealChunk(envelope, 0).value();
        EXPECT_EQ(each.work(client, each.bytes.empty() ? record : each.bytes), each.status);
        EXPECT_FALSE(client.remembers(host.channel.sendKey));
        EXPECT_EQ(client.receive(record), KORVO_BAD_STATE);
    }

    const TestHost host;
    Client client(host);
    ASSERT_EQ(client.init(), 0u);
    // One byte less than the 193 of a first record without a generation.
    client.output.resize(192);
    EXPECT_EQ(client.first(), KORVO_TOO_SHORT);
    // The output is still too short, so the different status shows that the first attempt has
    // closed the client.
    EXPECT_EQ(client.first(), KORVO_BAD_STATE);
    EXPECT_FALSE(client.remembers(client.options.local_secret));
}

TEST(RemoteClient, TrustsOnlyTheHostsOwnAnswer)
{
    const struct {
        const char* what;
        // Alters a genuine answer just before the client gets it.
        void (*change)(TestHost& host, ByteVector& answer);
        // The handshake message starts 17 bytes into the answer with a 32-byte key and takes at
        // least 48 bytes. The cut answer of 64 bytes is thus one short of 17 + 48 = 65 and is
        // refused for its form with 11. The overlong one has 202 bytes and fails with 2, for want
        // of room.
        korvo_status status;
    } cases[] = {
        {"as it is", [](TestHost&, ByteVector&) {}, 0},
        {"altered", [](TestHost&, ByteVector& answer) { answer.back() ^= 1; }, 4},
        {"another session", [](TestHost&, ByteVector& answer) { answer[1] ^= 1; }, 4},
        {"a data record", [](TestHost&, ByteVector& answer) { answer[9] = 0; }, 4},
        {"cut", [](TestHost&, ByteVector& answer) { answer.resize(64); }, 11},
        {"a key of low order", [](TestHost&, ByteVector& answer) { std::fill_n(answer.begin() + 17, 32, Byte{0}); }, 4},
        {"too long a payload", [](TestHost&, ByteVector& answer) { answer.resize(17 + 48 + 137); }, 2},
    };
    for (const auto& each : cases) {
        SCOPED_TRACE(each.what);
        TestHost host;
        // With an invitation, there is a pre-shared key whose removal can be checked.
        Client client(host, {.invitation = true});
        ASSERT_EQ(client.init(), 0u);
        ASSERT_EQ(client.first(), 0u);
        ByteVector answer = host.answer(client.sent()).value();
        each.change(host, answer);
        EXPECT_EQ(client.accept(answer), each.status);
        // Refused in each case, either because the channel is established or because the failure
        // closed it.
        EXPECT_EQ(client.accept(answer), KORVO_BAD_STATE);
        // The keys of the handshake have to be gone after success as well, because the channel
        // goes on with keys of its own.
        EXPECT_EQ(client.remembers(client.options.local_secret), false);
        EXPECT_EQ(client.remembers(client.options.psk), false);
        EXPECT_EQ(client.remembers(ByteVector(32, 7)), false) << "the ephemeral key";
        // The channel's key is there only if the answer was accepted.
        EXPECT_EQ(client.remembers(host.channel.sendKey), each.status == 0);
    }
}

TEST(RemoteClient, WantsAWholeMailboxReplyThroughTheRelay)
{
    TestHost host = relayedHost();
    // One byte short. The host seals it properly, so it is the length that the client objects to.
    host.mailboxReply.resize(31);
    Client client(host, {.relay = true});
    ASSERT_EQ(client.init(), 0u);
    ASSERT_EQ(client.first(), 0u);
    EXPECT_EQ(client.accept(host.answer(asDirectRecord(client.sent()).value()).value()), KORVO_AUTHENTICATION_FAILED);
    // Accept sets this to 0 before it starts, and a failure leaves it so.
    EXPECT_EQ(client.hasReply, 0u);
}

TEST(RemoteClient, IsHeardOnlyOnTheWayThatItMeant)
{
    // The host expects the relay's route while the client connects directly. The route is part of
    // what both sides must agree on, so the host can't authenticate the first message.
    TestHost host = relayedHost();
    Client client(host);
    ASSERT_EQ(client.init(), 0u);
    ASSERT_EQ(client.first(), 0u);
    EXPECT_EQ(host.answer(client.sent()).error(), Error::AuthenticationFailed);
}

TEST(RemoteClient, AnswersAndEndsByTheRelaysMessages)
{
    // One byte of type and eight of value, big-endian: a ping with 77 is F1, seven zeros and 4D.
    const auto message = [](Byte type, std::uint64_t value) {
        ByteVector record{type};
        appendBigEndian(record, value);
        return record;
    };
    const struct {
        const char* what;
        ByteVector record;
        korvo_status status;
        std::uint32_t event;
        // The reply as the host decrypts it; empty where none is due.
        ByteVector reply;
    } cases[] = {
        {"ping", message(0xF1, 77), 0, KORVO_CHANNEL_REPLY, message(0xF2, 77)},
        {"pong", message(0xF2, 77), 11, 0, {}},
        {"no room", message(0xF3, 1'000), 0, KORVO_CHANNEL_BUSY, {}},
        {"an unknown reason", message(0xF3, 1'001), 11, 0, {}},
        {"acknowledgement", message(0xF4, 1), 11, 0, {}},
        {"too short a ping", {0xF1, 1}, 11, 0, {}},
        {"the end", {}, 0, KORVO_CHANNEL_CLOSED, {}},
        {"neither message nor chunk", {0xF5}, 11, 0, {}},
    };
    for (const auto& each : cases) {
        SCOPED_TRACE(each.what);
        TestHost host = relayedHost();
        Client client(host, {.relay = true});
        client.connect(host);
        EXPECT_EQ(client.receive(host.seal(each.record).value()), each.status);
        EXPECT_EQ(client.event, each.event);
        // A reply fills 289 bytes although its message has only 9, so its length doesn't give away
        // what it says.
        EXPECT_EQ(client.replyLength, each.reply.empty() ? 0u : 289u);
        if (!each.reply.empty()) {
            EXPECT_THAT(host.open(client.reply).value(), ElementsAreArray(each.reply));
        }
        // Only the ping leaves the channel open. The relay's refusal and the end succeed as calls
        // and close it all the same.
        const bool isOpen = each.event == KORVO_CHANNEL_REPLY;
        EXPECT_EQ(client.seal(envelopeOf(0), 0), isOpen ? KORVO_SUCCESS : KORVO_BAD_STATE);
        EXPECT_EQ(client.remembers(host.channel.sendKey), isOpen);

        // These messages exist only through the relay. On a direct connection, even the ping and
        // the empty record for the end are malformed.
        TestHost directHost;
        Client direct(directHost);
        direct.connect(directHost);
        EXPECT_EQ(direct.receive(directHost.seal(each.record).value()), KORVO_MALFORMED) << "on a direct connection";
    }
}

TEST(RemoteClient, AcknowledgesEveryFourthChunkThroughTheRelay)
{
    TestHost host = relayedHost();
    Client client(host, {.relay = true});
    client.connect(host);
    for (std::uint64_t chunk = 1; chunk <= 8; ++chunk) {
        // A ping before each chunk shows that only chunks are counted.
        ASSERT_EQ(client.receive(host.seal(ChannelMessage{ChannelMessageKind::Ping, 1}.encode()).value()), 0u);
        ASSERT_EQ(client.receive(host.sealChunk(envelopeOf(1), 0).value()), 0u);
        ASSERT_EQ(korvo_remote_client_reset(client.state()), 0u);
        // Reset leaves the event alone, so this is still the one of the chunk.
        EXPECT_EQ(client.event, chunk % 4 == 0 ? KORVO_CHANNEL_REPLY : KORVO_CHANNEL_OPEN);
        if (chunk % 4 == 0) {
            // The acknowledgement carries the total so far, 4 and then 8, not the number since the
            // last one.
            EXPECT_THAT(host.open(client.reply).value(),
                        ElementsAreArray(ChannelMessage{ChannelMessageKind::Acknowledgement, chunk}.encode()));
        }
    }
}

TEST(RemoteClient, TakesRecordsThatOvertookOthersButNoSuchChunks)
{
    TestHost host = relayedHost();
    Client client(host, {.relay = true});
    client.connect(host);
    const auto ping = [&] { return host.seal(ChannelMessage{ChannelMessageKind::Ping, 1}.encode()).value(); };
    // Sealed first but delivered second. Records may arrive out of order as long as none comes
    // twice.
    const ByteVector early = ping();
    EXPECT_EQ(client.receive(ping()), 0u);
    EXPECT_EQ(client.receive(early), 0u);

    // Large enough for more than one chunk. Chunk 1 arrives before chunk 0 here, which ends the
    // channel, so the chunk that was missing comes too late.
    const ByteVector first = host.sealChunk(envelopeOf(200'000), 0).value();
    EXPECT_EQ(client.receive(host.sealChunk(envelopeOf(200'000), 1).value()), KORVO_MALFORMED);
    EXPECT_EQ(client.receive(first), KORVO_BAD_STATE);
}

TEST(RemoteClient, EndsWithAnythingThatTheHostDidNotSendNow)
{
    const struct {
        const char* what;
        // Makes the offending record. The one already received is passed as seen, for the cases
        // that reuse it.
        ByteVector (*record)(TestHost& host, Client& client, const ByteVector& seen);
        // A record that comes again gives 5. The first chunk sealed anew is a fresh record, so it
        // passes that test and fails as a chunk out of turn, with 11.
        korvo_status status;
    } cases[] = {
        {"repeated", [](TestHost&, Client&, const ByteVector& seen) { return seen; }, 5},
        {"altered",
         [](TestHost& host, Client&, const ByteVector&) {
             ByteVector record = host.sealChunk(envelopeOf(200'000), 1).value();
             record[1'000] ^= 1;
             return record;
         },
         4},
        {"renumbered",
         [](TestHost&, Client&, const ByteVector& seen) {
             ByteVector record = seen;
             // Byte 16 belongs to the record's number. The new number hasn't been received yet,
             // but it no longer fits the sealed contents, hence 4 and not 5.
             record[16] = 99;
             return record;
         },
         4},
        {"cut",
         [](TestHost& host, Client&, const ByteVector&) {
             ByteVector record = host.sealChunk(envelopeOf(200'000), 1).value();
             record.resize(record.size() - 1);
             return record;
         },
         4},
        {"cut to the header",
         [](TestHost&, Client&, const ByteVector& seen) { return ByteVector(seen.begin(), seen.begin() + 36); }, 11},
        {"another session",
         [](TestHost& host, Client&, const ByteVector&) {
             // The session id is readable in the record, so a wrong one has a status of its own,
             // 7.
             host.channel.sessionId[0] ^= 1;
             return host.sealChunk(envelopeOf(200'000), 1).value();
         },
         7},
        {"the client's own",
         [](TestHost&, Client& client, const ByteVector&) {
             EXPECT_EQ(client.seal(envelopeOf(3), 0), 0u);
             EXPECT_EQ(client.seal(envelopeOf(3), 0), 0u);
             // The client's second record comes back to it and has to fail authentication, because
             // each direction has its own key.
             return client.sent();
         },
         4},
        {"for another host",
         [](TestHost& host, Client&, const ByteVector&) {
             // The context isn't compared openly as the session id is; a different one shows only
             // as failed authentication.
             host.channel.context[0] ^= 1;
             return host.sealChunk(envelopeOf(200'000), 1).value();
         },
         4},
        {"a reset",
         [](TestHost& host, Client&, const ByteVector&) {
             // A control frame for this session with nothing in it ends the channel with status
             // 12.
             ByteVector record(33);
             EXPECT_TRUE(ChannelFrame::wrap(ChannelFrameKind::Control, host.channel.sessionId, {}, record));
             return record;
         },
         12},
        {"the first chunk again",
         [](TestHost& host, Client&, const ByteVector&) { return host.sealChunk(envelopeOf(200'000), 0).value(); }, 11},
        {"another envelope's chunk",
         [](TestHost& host, Client&, const ByteVector&) { return host.sealChunk(envelopeOf(200'000, 2), 1).value(); },
         11},
    };
    for (const auto& each : cases) {
        SCOPED_TRACE(each.what);
        TestHost host;
        Client client(host);
        client.connect(host);
        const ByteVector seen = host.sealChunk(envelopeOf(200'000), 0).value();
        ASSERT_EQ(client.receive(seen), 0u);
        ASSERT_TRUE(client.remembers(asBytes(confidential))) << "half an envelope waits in the assembly buffer";

        EXPECT_EQ(client.receive(each.record(host, client, seen)), each.status);
        // Half an envelope is plaintext too, so it has to vanish together with both keys.
        EXPECT_FALSE(client.remembers(asBytes(confidential)));
        EXPECT_FALSE(client.remembers(host.channel.sendKey));
        EXPECT_FALSE(client.remembers(host.channel.receiveKey));
        EXPECT_EQ(client.receive(host.sealChunk(envelopeOf(1), 0).value()), KORVO_BAD_STATE);
    }
}

TEST(RemoteClient, WantsADeliveredEnvelopeTakenFirst)
{
    TestHost host;
    Client client(host);
    client.connect(host);
    ASSERT_EQ(client.receive(host.sealChunk(envelopeOf(40), 0).value()), 0u);
    // The record is sound, but the delivered envelope still occupies the buffer. This BAD_STATE
    // ends the channel, unlike that of a call out of turn.
    ASSERT_EQ(client.receive(host.sealChunk(envelopeOf(40), 0).value()), KORVO_BAD_STATE);
    EXPECT_FALSE(client.remembers(asBytes(confidential)));
    // Too late to make room: the channel has closed.
    EXPECT_EQ(korvo_remote_client_reset(client.state()), KORVO_BAD_STATE);
}

TEST(RemoteClient, LeavesNothingBehind)
{
    TestHost host;
    Client client(host, {.invitation = true, .generation = true});
    client.connect(host);
    // Leaves an unfinished envelope behind, so that deinit has plaintext to wipe as well as keys.
    ASSERT_EQ(client.receive(host.sealChunk(envelopeOf(200'000), 0).value()), 0u);
    korvo_remote_client_deinit(client.state());
    EXPECT_FALSE(client.remembers(asBytes(confidential)));
    // Zeros throughout, the header included, which is why the calls below find no state.
    EXPECT_THAT(client.memory, testing::Each(0));
    EXPECT_EQ(client.first(), KORVO_BAD_STATE);
    korvo_remote_client_deinit(client.state());
    korvo_remote_client_deinit(nullptr);

    TestHost another;
    // A new host for the same fixture: memory that was ended can be begun again.
    client.options = Client::optionsFor(another, {});
    client.connect(another);
    // Makes init fail while the old client is still alive in the memory. The old keys have to be
    // gone even so, since init wipes before it checks the options.
    client.options.random = nullptr;
    EXPECT_EQ(client.init(), KORVO_INVALID_ARGUMENT);
    EXPECT_FALSE(client.remembers(another.channel.sendKey)) << "a client that was begun anew without an end";
}

} // namespace
} // namespace korvo::core
