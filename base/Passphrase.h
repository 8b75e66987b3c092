#pragma once

#include "base/Secret.h"

namespace korvo {

// What one guess at a passphrase costs.
struct PassphraseCost {
    std::uint32_t passes;
    std::uint32_t memoryKibibytes;
};

// Argon2id (RFC 9106, version 0x13) with one lane, no secret and no associated data. It allocates the memory that it
// is told to use: `OutOfMemory` when there isn't so much, `InvalidLimit` for a cost below one pass or 8 KiB.
Result<Secret<32>> passphraseKey(Bytes passphrase, std::span<const Byte, 16> salt, PassphraseCost cost) noexcept;

} // namespace korvo
