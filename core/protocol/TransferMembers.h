/*
 * Describes parts of requests as plain structs, each with a `members` function that maps wire
 * names to fields. The texts are views into whatever the request was read from, so that has to
 * outlive these structs. Numbers start with a default, which counts as an answer only where the
 * entry is `optional`.
 */
#pragma once

#include "core/protocol/SessionReference.h"

// What requests say about things that travel: attachments, drafts, and a host's way over the relay.
namespace korvo::protocol {

struct AssetDescriptor {
    // Stays 1 when a request leaves `version` out.
    std::uint16_t version = 1;
    // Still three texts at this point. Its `target()` turns them into identifiers and can fail, so
    // call that before looking for the session.
    SessionReference target;
    std::string_view id;
    std::string_view sha256;
    std::uint64_t size = 0;
    std::string_view name;
    std::string_view mime;
};

constexpr auto members(Record<AssetDescriptor>)
{
    return record(optional("version", &AssetDescriptor::version), required("target", &AssetDescriptor::target),
                  required("asset_id", &AssetDescriptor::id), required("sha256", &AssetDescriptor::sha256),
                  required("size", &AssetDescriptor::size), required("name", &AssetDescriptor::name),
                  required("mime", &AssetDescriptor::mime));
}

// A draft that is offered to another of the person's devices, for a day if nothing else is said.
struct DraftTransferRequest {
    std::string_view recipient;
    std::string_view sourceRevision;
    std::string_view text;
    // 24 times 3'600 seconds. A request with 600 in `expires_in` gets ten minutes, and one without
    // it keeps this value.
    std::uint32_t expiresInSeconds = 86'400;
};

constexpr auto members(Record<DraftTransferRequest>)
{
    return record(required("recipient", &DraftTransferRequest::recipient),
                  required("source_revision", &DraftTransferRequest::sourceRevision),
                  required("text", &DraftTransferRequest::text),
                  optional("expires_in", &DraftTransferRequest::expiresInSeconds));
}

struct TrustGenerationReference {
    std::string_view id;
    // The entry is `required`, so this 0 is only the value before reading and no fallback.
    std::uint32_t serial = 0;
};

constexpr auto members(Record<TrustGenerationReference>)
{
    return record(required("id", &TrustGenerationReference::id), required("serial", &TrustGenerationReference::serial));
}

// The order to leave an old relay route for the one that replaces it.
struct RelayRetirement {
    std::string_view host;
    std::string_view hostPublicKey;
    std::string_view url;
    std::string_view legacyRoute;
    std::string_view replacementRoute;
    std::uint32_t replacementEpoch = 0;
    std::string_view replacementAuthPublicKey;
    std::string_view upgradeCommand;
};

constexpr auto members(Record<RelayRetirement>)
{
    // All eight are required. An order without `replacement_epoch` therefore doesn't pass for one
    // with the epoch 0.
    return record(required("host", &RelayRetirement::host),
                  required("host_public_key", &RelayRetirement::hostPublicKey), required("url", &RelayRetirement::url),
                  required("legacy_route", &RelayRetirement::legacyRoute),
                  required("replacement_route", &RelayRetirement::replacementRoute),
                  required("replacement_epoch", &RelayRetirement::replacementEpoch),
                  required("replacement_auth_public_key", &RelayRetirement::replacementAuthPublicKey),
                  required("upgrade_command", &RelayRetirement::upgradeCommand));
}

enum class GatewayDecision : std::uint8_t { Approve, Decline };

constexpr auto names(Enumeration<GatewayDecision>)
{
    // Pairs each text with its enumerator. A new decision needs a pair here too, or it has no name
    // on the wire.
    return enumeration<GatewayDecision>({{"approve", GatewayDecision::Approve}, {"decline", GatewayDecision::Decline}});
}

} // namespace korvo::protocol
