/*
 * Drives the key functions through the C interface with fixed secrets and identifiers. It checks
 * that host and client arrive at the same key, that a context lacking a part is refused, and that
 * each kind of wrong argument gets its status. The refusal tests reuse one output buffer, which
 * must still be zero at the end.
 */
#include "core/keys/GenerationKeys.h"

#include "base/testing/Hex.h"
#include "core/korvo_core.h"

#include <gmock/gmock.h>

namespace korvo::core {
namespace {

using korvo::testing::hex;

struct Side {
    // Stands before `key`, whose initialiser reads it; members are initialised in the order of
    // their declaration.
    std::array<Byte, 32> secret;
    PublicKey key = x25519PublicKey(secret);
};

const Side client{{1, 2, 3}};
const Side host{{4, 5, 6}};
// The identifiers differ in their first byte, so two of them swapped would change the result.
const std::array<Byte, 16> hostId{1};
const std::array<Byte, 16> generation{2};
const std::array<Byte, 16> keyId{3};
const std::array<Byte, 32> zeros{};

// A failure is reported here but doesn't stop the test, which then goes on with whatever the
// buffer holds.
std::array<Byte, 68> contextOf(std::uint32_t serial = 7)
{
    std::array<Byte, 68> context{};
    EXPECT_EQ(korvo_generation_key_context(hostId.data(), generation.data(), serial, host.key.data(), context.data()),
              0u);
    return context;
}

TEST(GenerationKeys, AreTheSameOnBothSides)
{
    const auto context = contextOf();
    // The serial lies behind the two identifiers of 16 bytes, most significant byte first.
    EXPECT_EQ(loadBigEndian<std::uint32_t>(context.data() + 32), 7u);
    std::array<Byte, 32> ofClient{};
    std::array<Byte, 32> ofHost{};
    EXPECT_EQ(korvo_generation_push_key(KORVO_ROLE_CLIENT, client.secret.data(), host.key.data(), context.data(),
                                        keyId.data(), ofClient.data()), 0u);
    EXPECT_EQ(korvo_generation_push_key(KORVO_ROLE_HOST, host.secret.data(), client.key.data(), context.data(),
                                        keyId.data(), ofHost.data()), 0u);
    // Equality alone would also hold if both sides went wrong in the same way; the fixed value
    // below rules that out.
    EXPECT_EQ(ofClient, ofHost);
    // Computed apart, with Python's own hashes and the curve's plain formulas.
    EXPECT_EQ(ofClient, hex<32>("1c643b77bce59d38a301a9838cc4413287ca8ab7151dd407a6df1fc811ffae7b"));
}

TEST(GenerationKeys, NeedAWholeContext)
{
    std::array<Byte, 68> context{};
    const auto make = [&](const Byte* id, const Byte* generationId, std::uint32_t serial, const Byte* key) {
        return korvo_generation_key_context(id, generationId, serial, key, context.data());
    };
    // These four calls blank one part each; for the serial that is 0.
    EXPECT_EQ(make(zeros.data(), generation.data(), 1, host.key.data()), KORVO_MALFORMED);
    EXPECT_EQ(make(hostId.data(), zeros.data(), 1, host.key.data()), KORVO_MALFORMED);
    EXPECT_EQ(make(hostId.data(), generation.data(), 0, host.key.data()), KORVO_MALFORMED);
    EXPECT_EQ(make(hostId.data(), generation.data(), 1, zeros.data()), KORVO_MALFORMED);
    EXPECT_EQ(make(hostId.data(), nullptr, 1, host.key.data()), KORVO_INVALID_ARGUMENT);
    // The 16 bytes from place 60 share the output's last 8, so the call is refused for the overlap
    // before it reads them.
    EXPECT_EQ(make(context.data() + 60, generation.data(), 1, host.key.data()), KORVO_INVALID_ARGUMENT);
    EXPECT_THAT(context, ::testing::Each(0));
}

TEST(GenerationKeys, AreRefusedWithTheWrongKeys)
{
    const auto context = contextOf();
    const std::array<Byte, 68> none{};
    std::array<Byte, 32> key{};
    // The statuses are the numbers of the C interface: 1 for an invalid argument, 11 for
    // malformed. 4 stands for a failed authentication as well as an invalid key, so these cases
    // don't tell the two apart.
    const struct {
        const char* what;
        std::uint32_t role;
        const Byte* secret;
        const Byte* remote;
        const Byte* context;
        const Byte* keyId;
        korvo_status status;
    } cases[] = {
        {"an unknown role", 2, client.secret.data(), host.key.data(), context.data(), keyId.data(), 1},
        {"no secret", 1, nullptr, host.key.data(), context.data(), keyId.data(), 1},
        {"no context", 1, client.secret.data(), host.key.data(), none.data(), keyId.data(), 11},
        {"no key identifier", 1, client.secret.data(), host.key.data(), context.data(), zeros.data(), 4},
        {"a zero secret", 1, zeros.data(), host.key.data(), context.data(), keyId.data(), 4},
        {"a zero key", 1, client.secret.data(), zeros.data(), context.data(), keyId.data(), 4},
        {"another host", 1, client.secret.data(), client.key.data(), context.data(), keyId.data(), 4},
        {"another host's secret", 0, client.secret.data(), client.key.data(), context.data(), keyId.data(), 4},
    };
    // In the last two cases the client's public key stands where the context has the host's: once
    // as the remote key, once computed from the secret given for the host's role.
    for (const auto& each : cases)
        EXPECT_EQ(korvo_generation_push_key(each.role, each.secret, each.remote, each.context, each.keyId, key.data()),
                  each.status) << each.what;
    // One buffer serves every case, so a single refusal that wrote to it would show here.
    EXPECT_EQ(key, zeros);
}

} // namespace
} // namespace korvo::core
