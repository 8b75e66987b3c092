#pragma once

#include "base/Secret.h"

// The algorithms that outlast quantum computers. Every key and every result follows from the bytes that are passed in.
namespace korvo {

// ML-DSA-65 (FIPS 204): signatures.
namespace mldsa65 {

using PublicKey = std::array<Byte, 1952>;
using Signature = std::array<Byte, 3309>;

class Key {
public:
    explicit Key(std::span<const Byte, 32> seed) noexcept;

    const PublicKey& publicKey() const noexcept { return publicKey_; }

    // `context` names what the signature is for, in at most 255 bytes. `randomness` hides the key from those who watch
    // the computation; with zeros, equal messages get equal signatures.
    Signature sign(Bytes message, std::string_view context, std::span<const Byte, 32> randomness) const noexcept;

private:
    Secret<4032> expanded_;
    PublicKey publicKey_;
};

// `AuthenticationFailed` unless the signature is this key's, for this context.
Outcome check(std::span<const Byte, 1952> key, Bytes message, std::string_view context,
              std::span<const Byte, 3309> signature) noexcept;

} // namespace mldsa65

// ML-KEM-768 (FIPS 203): one side makes a secret that only the owner of a key can read.
namespace mlkem768 {

using PublicKey = std::array<Byte, 1184>;
using Encapsulation = std::array<Byte, 1088>;

struct Encapsulated {
    Secret<32> secret;
    Encapsulation encapsulation;
};

class Key {
public:
    explicit Key(std::span<const Byte, 64> seed) noexcept; // d, then z

    const PublicKey& publicKey() const noexcept { return publicKey_; }

    // Never fails: a forged encapsulation yields a secret that nobody else knows.
    Secret<32> decapsulate(std::span<const Byte, 1088> encapsulation) const noexcept;

private:
    Secret<2400> expanded_;
    PublicKey publicKey_;
};

// `InvalidKey` for a public key whose numbers are out of range.
Result<Encapsulated> encapsulate(std::span<const Byte, 1184> key, std::span<const Byte, 32> randomness) noexcept;

} // namespace mlkem768

} // namespace korvo
