/*
 * Turns a host key and an epoch into a route, and a pairing secret into a ticket, both through
 * SHA-256. The C functions offer these and the X25519 public key, and check their pointers before
 * they read or write.
 */
#include "core/relay/RelayRoute.h"

#include "base/Hash.h"
#include "core/CallFrame.h"

#include <algorithm>

namespace korvo::core {

std::array<Byte, 16> relayRouteV2(const PublicKey& hostKey, std::uint32_t epoch)
{
    // The epoch follows the leading 2 in big-endian order, so epoch 1 gives 02 00 00 00 01.
    std::array<Byte, 5> versionAndEpoch{2};
    storeBigEndian(versionAndEpoch.data() + 1, epoch);
    const auto hash = digest<Sha256>("korvo-relay-route-v2", versionAndEpoch, hostKey);
    std::array<Byte, 16> route;
    std::copy_n(hash.begin(), route.size(), route.begin());
    return route;
}

Secret<32> relayTicket(SecretKeyView pairingSecret)
{
    return hkdfExpand<Sha256, 32>(hkdfExtract<Sha256>({}, pairingSecret), asBytes("korvo-relay-pair-v1"));
}

} // namespace korvo::core

using namespace korvo;
using namespace korvo::core;

korvo_status korvo_public_key(const uint8_t secret[32], uint8_t public_key[32])
{
    if (secret == nullptr || public_key == nullptr)
        return KORVO_INVALID_ARGUMENT;
    // The key is complete before it is copied out, so both pointers may name the same buffer.
    std::ranges::copy(x25519PublicKey(SecretKeyView(secret, 32)), public_key);
    return KORVO_SUCCESS;
}

korvo_status korvo_relay_route_v2(const uint8_t public_key[32], uint32_t epoch, uint8_t route[16])
{
    if (!areSeparate({{route, 16}}, {{public_key, 32}}))
        return KORVO_INVALID_ARGUMENT;
    std::ranges::copy(relayRouteV2(valueAt<PublicKey>(public_key), epoch), route);
    return KORVO_SUCCESS;
}

korvo_status korvo_relay_ticket(const uint8_t secret[32], uint8_t ticket[32])
{
    if (!areSeparate({{ticket, 32}}, {{secret, 32}}))
        return KORVO_INVALID_ARGUMENT;
    std::ranges::copy(relayTicket(SecretKeyView(secret, 32)).bytes(), ticket);
    return KORVO_SUCCESS;
}
