/*
 * Derives the Ed25519 key of a client's mailbox from a key agreement, signs proofs with it, sorts
 * the relay's replies and reads the relay's clock from an HTTP date. The C functions at the end
 * act for the client: they first check that outputs lie apart from inputs, and the two that need
 * the key derive it afresh from the secret. No state is kept between calls, so the stored token
 * has to come from the caller.
 */
#include "core/relay/RelayMailbox.h"

#include "base/Hash.h"
#include "core/CallFrame.h"

#include <algorithm>
#include <charconv>
#include <chrono>

namespace korvo::core {
namespace {

// This is 104 bytes in base64url without padding: 34 groups of 3 give 136 characters, and the last
// 2 bytes give 3 more.
constexpr std::size_t proofLength = 139;

constexpr std::array<std::string_view, 12> months{"Jan", "Feb", "Mar", "Apr", "May", "Jun",
                                                  "Jul", "Aug", "Sep", "Oct", "Nov", "Dec"};

// The shape of an HTTP date: A stands for a letter, 0 for a digit, everything else for itself.
constexpr std::string_view dateShape = "AAA, 00 AAA 0000 00:00:00 GMT";

bool fits(char character, char shape)
{
    switch (shape) {
    case '0':
        return character >= '0' && character <= '9';
    case 'A':
        return (character >= 'a' && character <= 'z') || (character >= 'A' && character <= 'Z');
    default:
        return character == shape;
    }
}

// Expects nothing but digits, which the match with `dateShape` has made sure of, so the result of
// `from_chars` isn't looked at.
int numberAt(std::string_view date, std::size_t offset, std::size_t length)
{
    int number = 0;
    std::from_chars(date.data() + offset, date.data() + offset + length, number);
    return number;
}

} // namespace

Result<Ed25519Key> mailboxAuthKey(KeyRole role, SecretKeyView own, const PublicKey& remote,
                                  const GenerationKeyContext* context)
{
    const KeyAgreement agreement = TRY(KeyAgreement::make(role, own, remote, context));
    // The labels differ, so the two kinds of key are never made from the same input. Host and
    // client must agree on whether there is a context and on its bytes, or their keys differ.
    if (context != nullptr)
        return Ed25519Key(hmac<Sha256>(agreement.shared, "korvo-relay-generation-mailbox-auth-v1", context->bytes(),
                                       agreement.client));
    return Ed25519Key(hmac<Sha256>(agreement.shared, "korvo-relay-mailbox-auth-v1\x01", agreement.host,
                                   agreement.client));
}

MailboxReplyKind classifyMailboxReply(const PublicKey& mailboxKey, const MailboxToken& reply,
                                      const std::optional<MailboxToken>& stored)
{
    // This comes first, so the mailbox key as a reply means `KeysOnly` even when a token is
    // stored. The time of a comparison doesn't tell where the bytes differ.
    if (equalInConstantTime(reply, mailboxKey))
        return MailboxReplyKind::KeysOnly;
    if (!stored)
        return MailboxReplyKind::StoreToken;
    return equalInConstantTime(reply, *stored) ? MailboxReplyKind::KeepToken : MailboxReplyKind::HostChanged;
}

std::string mailboxProof(const Ed25519Key& mailboxKey, std::uint8_t version, const std::array<Byte, 16>& route,
                         std::uint64_t issuedAt)
{
    // The label with its final 1 takes 29 bytes, the version 1, the route 16, the key 32 and the
    // time 8, together 86. A change to one part needs a new size here.
    std::array<Byte, 86> message;
    ByteWriter writer(message);
    writer.bytes(asBytes("korvo-relay-mailbox-proof-v1\x01"));
    writer.bigEndian(version);
    writer.bytes(route);
    writer.bytes(mailboxKey.publicKey());
    writer.bigEndian(issuedAt);

    // Holds 32 bytes of key, 8 of time and 64 of signature. Version and route are signed but not
    // repeated, so whoever checks the proof must know them already.
    std::array<Byte, 104> proof;
    ByteWriter proofWriter(proof);
    proofWriter.bytes(mailboxKey.publicKey());
    proofWriter.bigEndian(issuedAt);
    proofWriter.bytes(mailboxKey.sign(message));
    return base64UrlText(proof);
}

Result<std::int64_t> readHttpDate(std::string_view date)
{
    // This also fixes the length at 29, so the offsets below are all inside. The weekday may be
    // any three letters.
    if (!std::ranges::equal(date, dateShape, fits))
        return Error::Malformed;
    const auto month = std::ranges::find(months, date.substr(8, 3));
    const int day = numberAt(date, 5, 2);
    const int year = numberAt(date, 12, 4);
    const int hour = numberAt(date, 17, 2);
    const int minute = numberAt(date, 20, 2);
    const int second = numberAt(date, 23, 2);
    // An unknown month must stop here, before its position is used. Second 60 is let through for
    // leap seconds and becomes the first second of the next minute.
    if (month == months.end() || year < 1970 || day < 1 || day > 31 || hour > 23 || minute > 59 || second > 60)
        return Error::Malformed;

    using namespace std::chrono;
    // Counted from the first, so that a day which the month lacks is one of the next month.
    const auto firstOfMonth = sys_days(std::chrono::year(year) / static_cast<unsigned>(month - months.begin() + 1) / 1);
    // For 30 Feb 2023 this is 1 February plus 29 days, so 2 March.
    const auto time = firstOfMonth + days(day - 1) + hours(hour) + minutes(minute) + seconds(second);
    return duration_cast<milliseconds>(time.time_since_epoch()).count();
}

} // namespace korvo::core

using namespace korvo;
using namespace korvo::core;

namespace {

// The client's mailbox key. `context` may be null.
Result<Ed25519Key> clientMailboxKey(const uint8_t* secret, const uint8_t* host_key, const uint8_t* context)
{
    const SecretKeyView own(secret, 32);
    if (context == nullptr)
        return mailboxAuthKey(KeyRole::Client, own, valueAt<PublicKey>(host_key), nullptr);
    const auto known = TRY(GenerationKeyContext::from(std::span<const Byte, 68>(context, 68)));
    return mailboxAuthKey(KeyRole::Client, own, valueAt<PublicKey>(host_key), &known);
}

Memory optionalMemory(const uint8_t* start, std::size_t length)
{
    // A missing part counts as no bytes, while one that is there is checked over its full length.
    return {start, start != nullptr ? length : 0};
}

} // namespace

korvo_status korvo_relay_mailbox_reply(const uint8_t secret[32], const uint8_t host_key[32], const uint8_t context[68],
                                       const uint8_t reply[32], const uint8_t stored[32], uint32_t* kind)
{
    if (!areSeparate({memoryOf(kind)}, {{secret, 32}, {host_key, 32}, {reply, 32}, optionalMemory(context, 68),
                                        optionalMemory(stored, 32)}))
        return KORVO_INVALID_ARGUMENT;
    const auto mailboxKey = clientMailboxKey(secret, host_key, context);
    if (!mailboxKey)
        return channelStatuses(mailboxKey.error());
    std::optional<MailboxToken> known;
    if (stored != nullptr)
        known = valueAt<MailboxToken>(stored);
    *kind = static_cast<uint32_t>(classifyMailboxReply(mailboxKey->publicKey(), valueAt<MailboxToken>(reply), known));
    return KORVO_SUCCESS;
}

korvo_status korvo_relay_mailbox_proof(const uint8_t secret[32], const uint8_t host_key[32], const uint8_t context[68],
                                       uint32_t version, const uint8_t route[16], uint64_t issued_at, char proof[139])
{
    // The version is checked while it still has 32 bits: after the cast, 257 would pass as 1.
    if (!areSeparate({{proof, proofLength}},
                     {{secret, 32}, {host_key, 32}, {route, 16}, optionalMemory(context, 68)}) ||
        version < 1 || version > 2)
        return KORVO_INVALID_ARGUMENT;
    return answer(channelStatuses, [&]() -> Outcome {
        const auto mailboxKey = TRY(clientMailboxKey(secret, host_key, context));
        const std::string text = mailboxProof(mailboxKey, static_cast<std::uint8_t>(version),
                                              valueAt<std::array<Byte, 16>>(route), issued_at);
        // Fills all 139 characters and adds no terminating zero.
        text.copy(proof, proofLength);
        return {};
    });
}

korvo_status korvo_relay_mailbox_clock_offset(const uint8_t* date, size_t length, uint64_t local_milliseconds,
                                              int64_t* offset)
{
    if (!areSeparate({memoryOf(offset)}, {{date, length}}))
        return KORVO_INVALID_ARGUMENT;
    const auto relayMilliseconds = readHttpDate(asText({date, length}));
    // The date is never before 1970 and the local time is at most INT64_MAX, so both are
    // non-negative and the subtraction can't overflow. A relay clock 2 seconds ahead gives 2,000,
    // one behind gives a negative offset.
    if (!relayMilliseconds || local_milliseconds > INT64_MAX)
        return KORVO_MALFORMED;
    *offset = *relayMilliseconds - static_cast<std::int64_t>(local_milliseconds);
    return KORVO_SUCCESS;
}
