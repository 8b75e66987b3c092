#pragma once

#include "base/Secret.h"

namespace korvo {

using PublicKey = std::array<Byte, 32>;
using PublicKeyView = std::span<const Byte, 32>;
using SecretKeyView = std::span<const Byte, 32>;

// X25519 (RFC 7748): two sides find a common secret. Any 32 bytes are a secret key.
PublicKey x25519PublicKey(SecretKeyView secret) noexcept;

// `InvalidKey` where the other side's key forces an all-zero result that anyone would know.
Result<Secret<32>> x25519(SecretKeyView secret, PublicKeyView other) noexcept;

// Ed25519 (RFC 8032): signatures.
using Ed25519Signature = std::array<Byte, 64>;

class Ed25519Key {
public:
    explicit Ed25519Key(SecretKeyView seed) noexcept;

    const PublicKey& publicKey() const noexcept { return publicKey_; }
    Ed25519Signature sign(Bytes message) const noexcept;

private:
    Secret<64> expanded_;
    PublicKey publicKey_;
};

// A point of the curve in its one canonical form, and not one of the few of small order that sign for anything.
bool isEd25519PublicKey(PublicKeyView key) noexcept;

// `InvalidKey` for a key that isn't one, `AuthenticationFailed` for a signature that isn't this key's.
Outcome checkEd25519(PublicKeyView key, Bytes message, std::span<const Byte, 64> signature) noexcept;

} // namespace korvo
