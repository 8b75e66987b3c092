#pragma once

#include "base/Curve25519.h"

// How the relay knows hosts and pairings without knowing their keys.
namespace korvo::core {

// Where a host is reached: another route for each epoch.
std::array<Byte, 16> relayRouteV2(const PublicKey& hostKey, std::uint32_t epoch);

// What proves to the relay that two sides hold the same pairing secret.
Secret<32> relayTicket(SecretKeyView pairingSecret);

} // namespace korvo::core
