#pragma once

#include "base/Bytes.h"

namespace korvo {

// Ciphers that also prove that nothing was changed. A sealed text is the ciphertext followed by a tag of 16 bytes; the
// `context` (associated data) isn't part of it but must be the same when it is opened. A nonce serves one key once.
//
// The result may go to the place where the input begins (in place) or to a range apart, never to one that overlaps
// otherwise. Nothing here allocates.
template <std::size_t nonceLength>
struct ChaChaPoly {
    static constexpr std::size_t keySize = 32;
    static constexpr std::size_t nonceSize = nonceLength;
    static constexpr std::size_t tagSize = 16;

    using Key = std::span<const Byte, keySize>;
    using Nonce = std::span<const Byte, nonceSize>;

    // What was written: `plain.size() + tagSize` bytes at the front of `into`, or `BufferTooSmall`.
    static Result<MutableBytes> seal(Key key, Nonce nonce, Bytes context, Bytes plain, MutableBytes into) noexcept;

    // The plain text at the front of `into`. `AuthenticationFailed` leaves no byte of it there: the range holds zeros.
    static Result<MutableBytes> open(Key key, Nonce nonce, Bytes context, Bytes sealed, MutableBytes into) noexcept;
};

extern template struct ChaChaPoly<12>;
extern template struct ChaChaPoly<24>;

using ChaCha20Poly1305 = ChaChaPoly<12>;  // RFC 8439: the nonce is a counter
using XChaCha20Poly1305 = ChaChaPoly<24>; // the nonce is long enough to be drawn at random

} // namespace korvo
