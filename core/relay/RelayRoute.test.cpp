/*
 * Checks the C functions for routes, tickets and public keys against values known from elsewhere,
 * then their refusal of null pointers and, for routes and tickets, of an output that overlaps the
 * input. The same 32 counting bytes serve as public key for the route and as secret for the
 * ticket.
 */
#include "base/testing/Hex.h"
#include "core/korvo_core.h"

#include <gmock/gmock.h>

#include <numeric>

namespace korvo::core {
namespace {

using korvo::testing::hex;

// The expected values were computed apart, with Python's own hashes.
TEST(RelayRoute, IsDerivedAsOthersDoIt)
{
    std::array<Byte, 32> key;
    std::iota(key.begin(), key.end(), Byte{0});
    std::array<Byte, 16> route;
    EXPECT_EQ(korvo_relay_route_v2(key.data(), 1, route.data()), 0u);
    EXPECT_EQ(route, hex<16>("e2f0df4ef1a40dce8f855959938f70a6"));
    std::array<Byte, 32> ticket;
    EXPECT_EQ(korvo_relay_ticket(key.data(), ticket.data()), 0u);
    EXPECT_EQ(ticket, hex<32>("6ecca16399f6e567d912044d6da27229ea9e63f6d1f286d703c0068e48c6e7a7"));

    EXPECT_EQ(korvo_relay_route_v2(nullptr, 1, route.data()), KORVO_INVALID_ARGUMENT);
    // The 16 bytes of output would begin at the key's last byte. One shared byte is enough for a
    // refusal, which must come before anything is written past the array.
    EXPECT_EQ(korvo_relay_route_v2(key.data(), 1, key.data() + 31), KORVO_INVALID_ARGUMENT);
    EXPECT_EQ(korvo_relay_ticket(key.data(), key.data()), KORVO_INVALID_ARGUMENT);
}

TEST(PublicKey, IsThatOfAnySecret)
{
    // The key pair that RFC 7748 publishes, then the zeros that are clamped like any other secret.
    std::array<Byte, 32> key{};
    EXPECT_EQ(korvo_public_key(hex<32>("5dab087e624a8a4b79e17f8b83800ee66f3bb1292618b6fd1c2f8b27ff88e0eb").data(),
                               key.data()), 0u);
    EXPECT_EQ(key, hex<32>("de9edb7d7b7dc1b4d35b61c2ece435373f8343c85b78674dadfc7e146f882b4f"));
    EXPECT_EQ(korvo_public_key(std::array<Byte, 32>{}.data(), key.data()), 0u);
    EXPECT_NE(key, (std::array<Byte, 32>{}));
    EXPECT_EQ(korvo_public_key(nullptr, key.data()), KORVO_INVALID_ARGUMENT);
    EXPECT_EQ(korvo_public_key(key.data(), nullptr), KORVO_INVALID_ARGUMENT);
}

} // namespace
} // namespace korvo::core
