/*
 * Packs a host, a trust generation and the host's public key into 68 bytes, and derives a push key
 * over them. `KeyAgreement` sorts the two public keys by role, so that both sides work with the
 * same pair, and holds the host's key against the one in the context before it computes the shared
 * secret. The C functions check the ranges, go through the same steps and write their output only
 * on success.
 */
#include "core/keys/GenerationKeys.h"

#include "base/Hash.h"
#include "core/CallFrame.h"

#include <algorithm>

namespace korvo::core {
namespace {

// Behind 16 bytes of host, 16 of generation and 4 of serial; it has to follow the order in which
// `of` writes them.
constexpr std::size_t hostKeyOffset = 36;

} // namespace

Result<GenerationKeyContext> GenerationKeyContext::of(const HostId& host, const TrustGenerationRef& generation,
                                                      const PublicKey& hostKey)
{
    if (host.isZero() || !generation.isValid() || hostKey == PublicKey{})
        return Error::Malformed;
    GenerationKeyContext context;
    // The array starts uninitialised, so the parts must fill it entirely: 16 + 16 + 4 + 32 = 68.
    ByteWriter writer(context.bytes_);
    writer.bytes(host.bytes());
    writer.bytes(generation.id.bytes());
    writer.bigEndian(generation.serial);
    writer.bytes(hostKey);
    return context;
}

Result<GenerationKeyContext> GenerationKeyContext::from(std::span<const Byte, size> bytes)
{
    GenerationKeyContext context;
    std::ranges::copy(bytes, context.bytes_.begin());
    ByteReader reader(bytes);
    const HostId host = TRY(HostId::from(TRY(reader.bytes(16))));
    const GenerationId generation = TRY(GenerationId::from(TRY(reader.bytes(16))));
    // The reader stands at byte 32, behind both identifiers, though the reference takes the serial
    // first. Going through `of` applies the same refusals to bytes from outside.
    return of(host, {TRY(reader.bigEndian<std::uint32_t>()), generation}, context.hostKey());
}

PublicKey GenerationKeyContext::hostKey() const
{
    PublicKey key;
    std::copy_n(bytes_.begin() + hostKeyOffset, key.size(), key.begin());
    return key;
}

Result<KeyAgreement> KeyAgreement::make(KeyRole role, SecretKeyView own, const PublicKey& remote,
                                        const GenerationKeyContext* context)
{
    // The own key is secret, so its comparison must not tell by its duration where the bytes
    // differ; the remote key is public.
    if (remote == PublicKey{} || equalInConstantTime(own, PublicKey{}))
        return Error::InvalidKey;
    const PublicKey ownKey = x25519PublicKey(own);
    const bool isHost = role == KeyRole::Host;
    // With H for the host's key and C for the client's, the host has own H and remote C, the
    // client own C and remote H; both get host H and client C.
    KeyAgreement agreement{.shared = {}, .host = isHost ? ownKey : remote, .client = isHost ? remote : ownKey};
    // On the host this tests its own key, on the client the remote one.
    if (context != nullptr && !equalInConstantTime(agreement.host, context->hostKey()))
        return Error::AuthenticationFailed;
    agreement.shared = TRY(x25519(own, remote));
    return agreement;
}

Result<Secret<32>> deriveGenerationPushKey(KeyRole role, SecretKeyView own, const PublicKey& remote,
                                           const GenerationKeyContext& context, const KeyId& keyId)
{
    if (keyId.isZero())
        return Error::InvalidKey;
    const KeyAgreement agreement = TRY(KeyAgreement::make(role, own, remote, &context));
    // Both sides must feed the same parts in the same order, or their keys differ. The host's
    // public key is already in the context, so only the client's is added.
    return hmac<Sha256>(agreement.shared, "korvo-push-generation-key-v2", context.bytes(), agreement.client,
                        keyId.bytes());
}

} // namespace korvo::core

using namespace korvo;
using namespace korvo::core;

korvo_status korvo_generation_key_context(const uint8_t host[16], const uint8_t generation[16], uint32_t serial,
                                          const uint8_t host_key[32], uint8_t context[68])
{
    if (!areSeparate({{context, 68}}, {{host, 16}, {generation, 16}, {host_key, 32}}))
        return KORVO_INVALID_ARGUMENT;
    const auto made = GenerationKeyContext::of(valueAt<HostId>(host), {serial, valueAt<GenerationId>(generation)},
                                               valueAt<PublicKey>(host_key));
    if (!made)
        return channelStatuses(made.error());
    std::ranges::copy(made->bytes(), context);
    return KORVO_SUCCESS;
}

korvo_status korvo_generation_push_key(uint32_t role, const uint8_t secret[32], const uint8_t remote[32],
                                       const uint8_t context[68], const uint8_t key_id[16], uint8_t key[32])
{
    // The role is checked before the cast below, so that no number outside `KeyRole` gets through.
    if (!areSeparate({{key, 32}}, {{secret, 32}, {remote, 32}, {context, 68}, {key_id, 16}}) ||
        role > KORVO_ROLE_CLIENT)
        return KORVO_INVALID_ARGUMENT;
    const auto known = GenerationKeyContext::from(std::span<const Byte, 68>(context, 68));
    if (!known)
        return channelStatuses(known.error());
    const auto derived = deriveGenerationPushKey(static_cast<KeyRole>(role), SecretKeyView(secret, 32),
                                                 valueAt<PublicKey>(remote), *known, valueAt<KeyId>(key_id));
    if (!derived)
        return channelStatuses(derived.error());
    std::ranges::copy(derived->bytes(), key);
    return KORVO_SUCCESS;
}
