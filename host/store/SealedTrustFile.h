#pragma once

#include "host/store/SealedValue.h"
#include "host/store/StateFolder.h"

// Secrets and proofs that lie beside the database, under keys of the store.
namespace korvo::host {

inline constexpr std::size_t trustPublicationSize = 192;

// Writes a trust publication, sealed to its operation's id, as a durable file of the state directory.
Outcome writeSealedTrustFile(const StateFolder& state, const StoreKeyMaterial& keys,
                             std::span<const Byte, 16> operation, const std::string& name,
                             std::span<const Byte, trustPublicationSize> publication, RandomSource& random);

// An approval policy's text with the code that proves who wrote it. `ResponseTooLarge`.
Result<std::string> encodePolicySeal(std::string_view body, std::string_view seal);

} // namespace korvo::host
