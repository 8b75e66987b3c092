#pragma once

#include "core/keys/GenerationKeys.h"

#include <optional>

// A client's mailbox at the relay. What the mailbox belongs to is an Ed25519 key that the host and the client each
// derive for themselves.
namespace korvo::core {

// `context` only where the host's trust has generations. Errors as of KeyAgreement.
Result<Ed25519Key> mailboxAuthKey(KeyRole role, SecretKeyView own, const PublicKey& remote,
                                  const GenerationKeyContext* context);

using MailboxToken = std::array<Byte, 32>;

enum class MailboxReplyKind : std::uint32_t {
    KeysOnly = 0,    // the mailbox key itself: the host has no token for this client
    StoreToken = 1,  // a token where none was known
    KeepToken = 2,   // the known one
    HostChanged = 3, // another one
};

MailboxReplyKind classifyMailboxReply(const PublicKey& mailboxKey, const MailboxToken& reply,
                                      const std::optional<MailboxToken>& stored);

// Tells the relay, signed, which mailbox the sender may use on this route, and since when (milliseconds since 1970).
std::string mailboxProof(const Ed25519Key& mailboxKey, std::uint8_t version, const std::array<Byte, 16>& route,
                         std::uint64_t issuedAt);

// Milliseconds since 1970 of an HTTP date such as "Sun, 06 Nov 1994 08:49:37 GMT", or `Malformed`.
Result<std::int64_t> readHttpDate(std::string_view date);

} // namespace korvo::core
