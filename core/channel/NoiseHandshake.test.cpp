/*
 * Checks the handshake against known answers and then against misuse. A pair of handshakes with
 * fixed keys passes messages through local arrays, one side writing what the other reads. The
 * first test compares every message and the resulting channel keys, the second shows that calls
 * out of turn and wrong sizes leave a handshake usable, and the third shows that a message that
 * doesn't belong ends it for good.
 */
#include "core/channel/NoiseHandshake.h"

#include "base/Aead.h"
#include "base/testing/Hex.h"

#include <gmock/gmock.h>

namespace korvo::core {
namespace {

using ::testing::ElementsAreArray;
using korvo::testing::hex;

const Secret<32> clientSecret(hex<32>("000819304d06603ce44daf5fc05ed62e689b1ee62bc7f7831c7e8cec6557a7c0"));
const Secret<32> hostSecret(hex<32>("010b05c198d5c544791ab0ea7e5a1cd9e071e2367a4fc559770c6735369a3392"));
// The ephemeral keys are fixed here because the vectors compare whole messages byte by byte; a
// handshake in use needs fresh ones each time.
const Secret<32> clientEphemeral(hex<32>("2026138e82abc096308cc24c510fc527f967f0b09eb679d8445ca745535eb6b3"));
const Secret<32> hostEphemeral(hex<32>("414f76f712e18be1b6a4eba9e4f245c935332761ed6c9628c36d5aada48fc164"));
const Secret<32> sharedKey(hex<32>("2176657279736563726574766572797365637265747665727973656372657421"));

// The client initiates because it is given the host's public key; the host gets none and so
// becomes the responder. Different prologues make a pair that can't agree.
struct Pair {
    explicit Pair(bool withSharedKey, std::string_view clientPrologue = "notsecret",
                  std::string_view hostPrologue = "notsecret")
        : client({.prologue = asBytes(clientPrologue),
                  .staticPrivate = clientSecret,
                  .ephemeralPrivate = clientEphemeral,
                  .remoteStatic = x25519PublicKey(hostSecret),
                  .preSharedKey = withSharedKey ? std::optional<SecretKeyView>(sharedKey) : std::nullopt}),
          host({.prologue = asBytes(hostPrologue),
                .staticPrivate = hostSecret,
                .ephemeralPrivate = hostEphemeral,
                .remoteStatic = std::nullopt,
                .preSharedKey = withSharedKey ? std::optional<SecretKeyView>(sharedKey) : std::nullopt})
    {
    }

    NoiseHandshake client;
    NoiseHandshake host;
};

// Published test vectors of the Noise framework: prologue "notsecret", payloads "test_msg_0" and "test_msg_1", then one
// transport message in each direction.
struct Vector {
    const char* name;
    bool withSharedKey;
    const char* first;
    const char* second;
    const char* fromClient;
    const char* fromHost;
};

// With ten bytes of payload, the first message has 96 + 10 = 106 bytes and the second 48 + 10 =
// 58.
const Vector vectors[] = {
    {"Noise_IK_25519_ChaChaPoly_SHA256", false,
     "358072d6365880d1aeea329adf9121383851ed21a28e3b75e965d0d2cd1662544f8445e5dc2467b1e32653192d05dee8"
     "5c4781bf0dd8d33ceebb5905a7a069f0d6bc97dbce6f8f0ee33d49311a72d0f80337527f958f92050deee33c19777fa1"
     "7306346367055751bb3f",
     "64b101b1d0be5a8704bd078f9895001fc03e8e9f9522f188dd128d9846d48466cb4a35db52355821787bb67f33957e78"
     "09370c44d33538ad5a42",
     "226ca869f2777611f37350a7ab446f650c0cfe2855b7f020ce658bcf100f2d",
     "90d84d69cd44829283b05d684879b53b8d714e51619b601438a1ae67caacd9"},
    {"Noise_IKpsk1_25519_ChaChaPoly_SHA256", true,
     "358072d6365880d1aeea329adf9121383851ed21a28e3b75e965d0d2cd166254b4a9c4176c417784b1ee28a0f3237506"
     "82da959b44f9d8e06a07f757567492fa875cb562717ab59a6cc44f6b90abbc69363eebbdb99964a60f81d1bdca674199"
     "8d3df66cc4c3f7a20991",
     "64b101b1d0be5a8704bd078f9895001fc03e8e9f9522f188dd128d9846d48466e07ee913ea981e364239b86129146a0d"
     "cf47f65877606625369d",
     "4492510a2b642757ad4089fda1333476635f5e8d984d8de917325a480380c8",
     "1e263d17ead44ed55677c2a12b11a3c9b625d3aa9f128b279cd5e281d5a8d9"},
};

// What a channel key seals first: number 0, no associated data, and 16 bytes more than the text
// for the tag. Fifteen letters thus give 31 bytes.
ByteVector sealedFirst(const Secret<32>& transportKey, std::string_view text)
{
    ByteVector sealed(text.size() + 16);
    EXPECT_TRUE(ChaCha20Poly1305::seal(transportKey, noiseNonce(0), {}, asBytes(text), sealed));
    return sealed;
}

TEST(NoiseHandshake, SpeaksThePublishedVectors)
{
    for (const Vector& vector : vectors) {
        SCOPED_TRACE(vector.name);
        Pair pair(vector.withSharedKey);
        std::array<Byte, 256> message;
        std::array<Byte, 256> payload;

        const auto first = pair.client.writeMessage(asBytes("test_msg_0"), message).value();
        EXPECT_THAT(first, ElementsAreArray(hex(vector.first)));
        EXPECT_EQ(asText(pair.host.readMessage(first, payload).value()), "test_msg_0");
        // The host was never told this key; it comes out of message 1.
        EXPECT_EQ(pair.host.remoteStatic(), x25519PublicKey(clientSecret));

        // Overwrites the array that `first` points into, which is fine only because the host has
        // already read it.
        const auto second = pair.host.writeMessage(asBytes("test_msg_1"), message).value();
        EXPECT_THAT(second, ElementsAreArray(hex(vector.second)));
        EXPECT_EQ(asText(pair.client.readMessage(second, payload).value()), "test_msg_1");

        const ChannelKeys client = pair.client.split().value();
        const ChannelKeys host = pair.host.split().value();
        // Each side's sending key is the other's receiving key. The sealed texts below then tell
        // which key belongs to which direction, which a swap on both sides would otherwise hide.
        EXPECT_EQ(client.sendKey, host.receiveKey);
        EXPECT_EQ(client.receiveKey, host.sendKey);
        EXPECT_THAT(sealedFirst(client.sendKey, "yellowsubmarine"), ElementsAreArray(hex(vector.fromClient)));
        EXPECT_THAT(sealedFirst(host.sendKey, "submarineyellow"), ElementsAreArray(hex(vector.fromHost)));
    }
}

TEST(NoiseHandshake, KeepsGoingAfterCallsOutOfTurnAndSmallBuffers)
{
    // One pair serves for the whole test: the later successes prove that none of the refused calls
    // changed anything.
    Pair pair(false);
    std::array<Byte, 256> message;
    std::array<Byte, 256> payload;
    EXPECT_EQ(pair.client.readMessage(message, payload).error(), Error::OutOfOrder);
    EXPECT_EQ(pair.host.writeMessage({}, message).error(), Error::OutOfOrder);
    EXPECT_EQ(pair.client.split().error(), Error::OutOfOrder);
    // 65'440 + 96 is 65'536, one more than a message may have. The output is far too small as
    // well, but the payload's length is judged first.
    EXPECT_EQ(pair.client.writeMessage(ByteVector(65'440), message).error(), Error::Malformed);
    EXPECT_EQ(pair.client.writeMessage({}, std::span(message).first(95)).error(), Error::BufferTooSmall);

    const auto first = pair.client.writeMessage(ByteVector(48), message).value();
    EXPECT_EQ(first.size(), 144u);
    // The payload has 144 - 96 = 48 bytes, so 47 are one too few. The same message must still be
    // readable on the next line.
    EXPECT_EQ(pair.host.readMessage(first, std::span(payload).first(47)).error(), Error::BufferTooSmall);
    EXPECT_TRUE(pair.host.readMessage(first, std::span(payload).first(48)));
    EXPECT_EQ(pair.host.writeMessage({}, message).value().size(), 48u);
}

TEST(NoiseHandshake, EndsWithWhatDoesNotBelong)
{
    // Reads a message that must fail, and checks that the output was cleared and the handshake
    // ended. On success the result would point into the local array, so callers may use only its
    // error.
    const auto answerTo = [](NoiseHandshake&& host, Bytes message) {
        std::array<Byte, 256> payload;
        // Filled with something other than zero, so that the zeros below can only come from the
        // wipe.
        payload.fill(7);
        const auto read = host.readMessage(message, payload);
        EXPECT_THAT(payload, ::testing::Each(0));
        EXPECT_EQ(host.readMessage(message, payload).error(), Error::OutOfOrder) << "it was not wiped";
        return read;
    };
    std::array<Byte, 256> storage;
    Pair pair(true, "one prologue", "another");
    // With no payload this is exactly 96 bytes, so cutting it to 95 below makes it too short by
    // one.
    const auto first = pair.client.writeMessage({}, storage).value();
    // The prologue is in the hash that each tag covers, so different prologues already fail at the
    // sealed static key.
    EXPECT_EQ(answerTo(std::move(pair.host), first).error(), Error::AuthenticationFailed);

    // The host of a pair without the shared key can't read it, nor a changed or a short message.
    EXPECT_EQ(answerTo(Pair(false, "", "one prologue").host, first).error(), Error::AuthenticationFailed);
    EXPECT_EQ(answerTo(Pair(true).host, first.first(95)).error(), Error::Malformed);
    EXPECT_EQ(answerTo(Pair(true).host, ByteVector(65'536)).error(), Error::Malformed);

    // The ephemeral key of low order that would make every secret zero.
    std::fill_n(storage.begin(), 32, Byte{0});
    // `first` points into `storage`, so its ephemeral key is now zero, and the message is spoilt
    // for any later check. The agreement is refused before a tag is looked at, so the other
    // prologue of this host plays no part.
    EXPECT_EQ(answerTo(Pair(true).host, first).error(), Error::InvalidKey);
}

} // namespace
} // namespace korvo::core
