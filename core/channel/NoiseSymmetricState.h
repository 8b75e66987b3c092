#pragma once

#include "base/Secret.h"

#include <string_view>

// What every Noise handshake is built from: a hash of all that both sides saw, and a chain of keys from all secrets
// that they share. A pattern calls these steps in its own order. The names are those of the Noise Protocol Framework;
// the primitives are X25519, ChaCha20-Poly1305 and SHA-256.
namespace korvo::core {

// The keys of a finished handshake, one for each direction.
struct ChannelKeys {
    Secret<32> sendKey;
    Secret<32> receiveKey;
};

// Four zero bytes, then the counter: how Noise numbers what a key seals.
std::array<Byte, 12> noiseNonce(std::uint64_t counter);

class NoiseSymmetricState {
public:
    NoiseSymmetricState() = default; // good for nothing until one that has begun is moved here
    NoiseSymmetricState(std::string_view protocolName, Bytes prologue);

    void mixHash(Bytes data);
    void mixKey(Bytes input);
    void mixKeyAndHash(Bytes input);

    // What was written. Before the first key is mixed in: `OutOfOrder`. Else `BufferTooSmall` or `NonceExhausted`, and
    // when decrypting `Malformed` or `AuthenticationFailed`. A failure changes nothing here.
    Result<MutableBytes> encryptAndHash(Bytes plain, MutableBytes output);
    Result<MutableBytes> decryptAndHash(Bytes sealed, MutableBytes output);

    ChannelKeys split(bool isResponder) const;

private:
    Outcome checkKey() const;

    Secret<32> hash_;
    Secret<32> chainingKey_;
    Secret<32> key_;
    std::uint64_t nonce_ = 0;
    bool hasKey_ = false;
};

} // namespace korvo::core
