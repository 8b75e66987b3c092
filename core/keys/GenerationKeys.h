#pragma once

#include "base/Curve25519.h"
#include "core/TrustGeneration.h"

// Keys that a host and a client each derive from their own secret and the other's public key, and that end with the
// trust generation they belong to.
namespace korvo::core {

// One generation of one host with its public key, in the one form that keys are derived over.
class GenerationKeyContext {
public:
    static constexpr std::size_t size = 68;

    // `Malformed` when any part is all zero.
    static Result<GenerationKeyContext> of(const HostId& host, const TrustGenerationRef& generation,
                                           const PublicKey& hostKey);
    static Result<GenerationKeyContext> from(std::span<const Byte, size> bytes);

    Bytes bytes() const { return bytes_; }
    PublicKey hostKey() const;

private:
    std::array<Byte, size> bytes_;
};

enum class KeyRole : std::uint32_t { Host = 0, Client = 1 };

// What both sides know after an X25519 agreement.
struct KeyAgreement {
    Secret<32> shared;
    PublicKey host;
    PublicKey client;

    // `InvalidKey` for keys that are all zero or agree on nothing, `AuthenticationFailed` when the host's key isn't the
    // generation's.
    static Result<KeyAgreement> make(KeyRole role, SecretKeyView own, const PublicKey& remote,
                                     const GenerationKeyContext* context = nullptr);
};

using KeyId = Identifier<struct KeyTag, 16>;

// Seals what the host pushes to this client.
Result<Secret<32>> deriveGenerationPushKey(KeyRole role, SecretKeyView own, const PublicKey& remote,
                                           const GenerationKeyContext& context, const KeyId& keyId);

} // namespace korvo::core
