#pragma once

#include "base/Random.h"
#include "host/store/StoreKeys.h"

#include <string>

// Secrets inside the store are sealed one by one, each to its place: a value copied to another row, key or file doesn't
// open there. `context` names the place in 1 to 64 bytes, such as "meta/remote_secret".
//
// A sealed record is "KRVS", the version 1, the id of the key, a nonce of 24 bytes, the ciphertext and a tag of 16
// bytes; a sealed text is "krvs1:" and the record in lower-case hexadecimal. One that is damaged or stood elsewhere is
// `StoreSealInvalid`, one of another store `StoreKeyMismatch`.
namespace korvo::host {

inline constexpr std::size_t sealOverhead = 61;
inline constexpr std::string_view sealedTextPrefix = "krvs1:";

// `into` has exactly `plain.size() + sealOverhead` bytes.
Outcome sealValue(MutableBytes into, const StoreKeyMaterial& keys, std::string_view context,
                  std::span<const Byte, 24> nonce, Bytes plain);

// `into` has exactly `record.size() - sealOverhead` bytes; after an error it holds nothing of the value.
Outcome openSealedValue(MutableBytes into, const StoreKeyMaterial& keys, std::string_view context, Bytes record);

// The text forms, with a nonce of their own.
Result<std::string> sealText(const StoreKeyMaterial& keys, std::string_view context, RandomSource& random, Bytes plain);
Result<SecretBytes> openSealedText(const StoreKeyMaterial& keys, std::string_view context, std::string_view text);

} // namespace korvo::host
