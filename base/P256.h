#pragma once

#include "base/Bytes.h"

namespace korvo {

// ECDSA over P-256, the curve of secure enclaves. This system checks such signatures and never makes them. Keys are
// uncompressed points (the byte 4, then X and Y), signatures are r and s, all of them 32-byte big-endian numbers.
using P256PublicKeyView = std::span<const Byte, 65>;
using P256SignatureView = std::span<const Byte, 64>;

bool isP256PublicKey(P256PublicKeyView key) noexcept;

// Of a signature's two forms, (r, s) and (r, n - s), the one with the smaller s. Where a signature must be unique, ask
// for this too.
bool isLowP256Signature(P256SignatureView signature) noexcept;

// The message is hashed with SHA-256. `InvalidKey` or `AuthenticationFailed`.
Outcome checkP256(P256PublicKeyView key, Bytes message, P256SignatureView signature) noexcept;

} // namespace korvo
