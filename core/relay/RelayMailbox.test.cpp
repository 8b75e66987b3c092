/*
 * Checks the relay mailbox's C functions for the proof they sign, their reading of a host's reply
 * and the clock offset they take from an HTTP date. The tests share one client, one host and one
 * generation context, call as the client and compare with what the host's own secret yields.
 * Failing calls are tested for their status and for leaving the output untouched.
 */
#include "core/relay/RelayMailbox.h"

#include "base/testing/Hex.h"
#include "core/korvo_core.h"

#include <gmock/gmock.h>

#include <openssl/evp.h>

namespace korvo::core {
namespace {

const std::array<Byte, 32> clientSecret{1, 2, 3};
const std::array<Byte, 32> hostSecret{4, 5, 6};
// The order of these constants matters: the public keys need the secrets above, and the context
// needs the host key.
const PublicKey clientKey = x25519PublicKey(clientSecret);
const PublicKey hostKey = x25519PublicKey(hostSecret);
const GenerationKeyContext context = GenerationKeyContext::of({{1}}, {7, {{2}}}, hostKey).value();

// By another library than the one that signs.
bool isSigned(PublicKeyView key, Bytes message, Bytes signature)
{
    EVP_PKEY* publicKey = EVP_PKEY_new_raw_public_key(EVP_PKEY_ED25519, nullptr, key.data(), key.size());
    EVP_MD_CTX* check = EVP_MD_CTX_new();
    // Only 1 means success: OpenSSL answers a wrong signature with 0 and may answer other errors
    // with a negative number. When the first call fails, the second is skipped.
    const bool isGood =
        EVP_DigestVerifyInit(check, nullptr, nullptr, nullptr, publicKey) == 1 &&
        EVP_DigestVerify(check, signature.data(), signature.size(), message.data(), message.size()) == 1;
    EVP_MD_CTX_free(check);
    EVP_PKEY_free(publicKey);
    return isGood;
}

TEST(RelayMailbox, ProvesTheKeyThatTheHostDerivesToo)
{
    // Without the cast the braces would mix nullptr_t with a pointer, and the loop could deduce no
    // common type.
    for (const GenerationKeyContext* generation : {static_cast<const GenerationKeyContext*>(nullptr), &context}) {
        const std::array<Byte, 16> route{9};
        // 104 bytes are 34 groups of three and two bytes more, so Base64url without padding takes
        // 34 * 4 + 3 = 139 characters. No room is left for a terminator.
        std::array<char, 139> text;
        ASSERT_EQ(korvo_relay_mailbox_proof(clientSecret.data(), hostKey.data(),
                                            generation ? generation->bytes().data() : nullptr, 2, route.data(),
                                            1'700'000'000'123, text.data()), 0u);
        const ByteVector proof = readBase64Url({text.data(), text.size()}).value();
        ASSERT_EQ(proof.size(), 104u);

        // X25519 gives both sides the same shared secret, so the host gets the same key from its
        // own secret and the client's public key.
        const Ed25519Key ofHost = mailboxAuthKey(KeyRole::Host, hostSecret, clientKey, generation).value();
        const Bytes key = Bytes(proof).first(32);
        EXPECT_TRUE(std::ranges::equal(key, ofHost.publicKey()));

        ByteVector message;
        append(message, asBytes("korvo-relay-mailbox-proof-v1\x01\x02"));
        append(message, route);
        append(message, key);
        // The explicit type fixes the time at eight bytes. With 28 characters of label, two single
        // bytes, 16 of route and 32 of key that makes 86.
        appendBigEndian<std::uint64_t>(message, 1'700'000'000'123);
        EXPECT_EQ(message.size(), 86u);
        EXPECT_TRUE(isSigned(key.first<32>(), message, Bytes(proof).last(64)));
    }
}

// The seeds were computed apart, with Python's own hashes and the curve's plain formulas.
TEST(RelayMailbox, BelongsToAKeyThatOthersComputeAlike)
{
    using korvo::testing::hex;
    const auto seeded = [](const char* seed) { return Ed25519Key(hex<32>(seed)).publicKey(); };
    EXPECT_EQ(mailboxAuthKey(KeyRole::Client, clientSecret, hostKey, nullptr).value().publicKey(),
              seeded("4757e8c1869fc59605485ce1fe8de7e85445e362ba0a4618ff93317058cf5791"));
    EXPECT_EQ(mailboxAuthKey(KeyRole::Client, clientSecret, hostKey, &context).value().publicKey(),
              seeded("13c74a99e3ee65e30497e210052545e6286e5c06fa2fb07b13bc09d2dd0f748d"));
}

TEST(RelayMailbox, TellsWhatTheHostReplied)
{
    const PublicKey key = mailboxAuthKey(KeyRole::Host, hostSecret, clientKey, &context).value().publicKey();
    const MailboxToken token{1};
    const MailboxToken other{2};
    const auto kindOf = [&](const std::array<Byte, 32>& reply, const MailboxToken* stored) {
        std::uint32_t kind = 9;
        EXPECT_EQ(korvo_relay_mailbox_reply(clientSecret.data(), hostKey.data(), context.bytes().data(), reply.data(),
                                            stored ? stored->data() : nullptr, &kind), 0u);
        return kind;
    };
    // A reply that equals the mailbox's own public key means keys only, whatever is stored. Any
    // other reply here is taken for a token and compared with the stored one, if there is one.
    EXPECT_EQ(kindOf(key, nullptr), KORVO_MAILBOX_KEYS_ONLY);
    EXPECT_EQ(kindOf(key, &token), KORVO_MAILBOX_KEYS_ONLY);
    EXPECT_EQ(kindOf(token, nullptr), KORVO_MAILBOX_STORE_TOKEN);
    EXPECT_EQ(kindOf(token, &token), KORVO_MAILBOX_KEEP_TOKEN);
    EXPECT_EQ(kindOf(token, &other), KORVO_MAILBOX_HOST_CHANGED);
}

TEST(RelayMailbox, NeedsRealKeys)
{
    const std::array<Byte, 32> zeros{};
    // On Curve25519 the coordinate 1 belongs to a point of low order. Clamped secrets are
    // multiples of 8, so each of them would give the same all-zero shared secret with it.
    const PublicKey lowOrder{1};
    const std::array<Byte, 68> noContext{};
    std::array<char, 139> text{};
    const std::array<Byte, 16> route{9};
    const auto proof = [&](const Byte* secret, const Byte* host, const Byte* generation, std::uint32_t version) {
        return korvo_relay_mailbox_proof(secret, host, generation, version, route.data(), 1, text.data());
    };
    EXPECT_EQ(proof(zeros.data(), hostKey.data(), nullptr, 1), KORVO_AUTHENTICATION_FAILED);
    EXPECT_EQ(proof(clientSecret.data(), zeros.data(), nullptr, 1), KORVO_AUTHENTICATION_FAILED);
    EXPECT_EQ(proof(clientSecret.data(), lowOrder.data(), nullptr, 1), KORVO_AUTHENTICATION_FAILED);
    // The context was made for hostKey and doesn't go with another host's key.
    EXPECT_EQ(proof(clientSecret.data(), clientKey.data(), context.bytes().data(), 1), KORVO_AUTHENTICATION_FAILED);
    EXPECT_EQ(proof(clientSecret.data(), hostKey.data(), noContext.data(), 1), KORVO_MALFORMED);
    EXPECT_EQ(proof(clientSecret.data(), hostKey.data(), nullptr, 0), KORVO_INVALID_ARGUMENT);
    EXPECT_EQ(proof(clientSecret.data(), hostKey.data(), nullptr, 3), KORVO_INVALID_ARGUMENT);
    EXPECT_EQ(proof(nullptr, hostKey.data(), nullptr, 1), KORVO_INVALID_ARGUMENT);
    EXPECT_THAT(text, ::testing::Each('\0'));

    std::uint32_t kind = 9;
    const auto reply = [&](const Byte* secret, const Byte* generation, const Byte* received) {
        return korvo_relay_mailbox_reply(secret, hostKey.data(), generation, received, nullptr, &kind);
    };
    EXPECT_EQ(reply(zeros.data(), nullptr, zeros.data()), KORVO_AUTHENTICATION_FAILED);
    EXPECT_EQ(reply(clientSecret.data(), noContext.data(), zeros.data()), KORVO_MALFORMED);
    EXPECT_EQ(reply(clientSecret.data(), nullptr, nullptr), KORVO_INVALID_ARGUMENT);
    EXPECT_EQ(kind, 9u);
}

TEST(RelayMailbox, ReadsTheRelaysClock)
{
    // The offset is the relay's time minus the local time in milliseconds: 784'111'777'000 -
    // 784'111'776'000 = 1'000. A wrong weekday passes, so does second 60, and a day up to 31 may
    // run over into the next month. A local time of 2^63, too large for a signed 64-bit number, is
    // refused. Refused rows expect status 11 and the 9 that the offset starts with.
    const struct {
        std::string_view date;
        std::uint64_t local;
        korvo_status status;
        std::int64_t offset;
    } cases[] = {
        {"Sun, 06 Nov 1994 08:49:37 GMT", 784'111'777'000, 0, 0},
        {"Xyz, 06 Nov 1994 08:49:37 GMT", 784'111'776'000, 0, 1'000},
        {"Thu, 01 Jan 1970 00:00:60 GMT", 0, 0, 60'000},
        {"Sun, 31 Feb 2025 00:00:00 GMT", 1'740'960'000'000, 0, 0}, // the 3rd of March
        {"Thu, 29 Feb 2024 23:59:59 GMT", 1'709'251'200'000, 0, -1'000},
        {"Sun, 06 Nov 1994 08:49:37 GMT", std::uint64_t{1} << 63, 11, 9},
        {"Sun, 06 nov 1994 08:49:37 GMT", 0, 11, 9},
        {"Wed, 31 Dec 1969 08:49:37 GMT", 0, 11, 9},
        {"Sun, 00 Nov 1994 08:49:37 GMT", 0, 11, 9},
        {"Sun, 32 Nov 1994 08:49:37 GMT", 0, 11, 9},
        {"Sun, 06 Nov 1994 24:49:37 GMT", 0, 11, 9},
        {"Sun, 06 Nov 1994 08:60:37 GMT", 0, 11, 9},
        {"Sun, 06 Nov 1994 08:49:61 GMT", 0, 11, 9},
        {"Sun, +6 Nov 1994 08:49:37 GMT", 0, 11, 9},
        {"Sun, 06 Nov 1994 08:49:37 UTC", 0, 11, 9},
        {"Sun, 06 Nov 1994 08:49:37 GMT ", 0, 11, 9},
        {"Sun, 06", 0, 11, 9},
    };
    for (const auto& each : cases) {
        std::int64_t offset = 9;
        EXPECT_EQ(korvo_relay_mailbox_clock_offset(asBytes(each.date).data(), each.date.size(), each.local, &offset),
                  each.status) << each.date;
        EXPECT_EQ(offset, each.offset) << each.date;
    }
}

} // namespace
} // namespace korvo::core
