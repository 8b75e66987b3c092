/*
 * Reads the opening record of a channel and turns it into the bytes that tie a handshake to it. An
 * opening is decoded and checked, then written out again together with the host's identity as the
 * binding, whose length in turn decides the form of the prologue. The binding repeats the record's
 * layout, so reader and writer must keep the same field order.
 */
#include "core/channel/ChannelBinding.h"

#include <algorithm>

namespace korvo::core {
namespace {

constexpr std::string_view magic = "KRVD";
constexpr std::size_t generationBindingLength = 104;

} // namespace

Outcome ChannelOpening::check() const
{
    const bool hasSession = std::ranges::any_of(session, [](Byte byte) { return byte != 0; });
    // A device has no credential and the other kinds must have one, so the two conditions have to
    // agree. The range test on the kind matters because `decode` casts an unchecked byte to it.
    if (kind > CredentialKind::PreviewGrant || (kind == CredentialKind::Device) != credential.isZero() || !hasSession ||
        (generation && !generation->isValid()))
        return Error::Malformed;
    return {};
}

Result<ChannelOpening> ChannelOpening::decode(Bytes beginning)
{
    ByteReader reader(beginning);
    ChannelOpening opening;
    if (asText(TRY(reader.bytes(magic.size()))) != magic)
        return Error::Malformed;
    const Byte version = TRY(reader.bytes(1))[0];
    opening.kind = static_cast<CredentialKind>(TRY(reader.bytes(1))[0]);
    if (version < 1 || version > 2 || TRY(reader.bigEndian<std::uint16_t>()) != 0)
        return Error::Malformed;
    opening.credential = TRY(CredentialId::from(TRY(reader.bytes(16))));
    std::ranges::copy(TRY(reader.bytes(8)), opening.session.begin());
    // These 24 bytes take the record from 32 to 56: identifier 16, serial 4, and 4 that must be
    // zero.
    if (version == 2) {
        opening.generation.emplace();
        opening.generation->id = TRY(GenerationId::from(TRY(reader.bytes(16))));
        opening.generation->serial = TRY(reader.bigEndian<std::uint32_t>());
        if (TRY(reader.bigEndian<std::uint32_t>()) != 0)
            return Error::Malformed;
    }
    TRY(opening.check());
    return opening;
}

Result<ChannelBinding> channelBinding(const ChannelOpening& opening, const HostId& host, const PublicKey& hostKey)
{
    TRY(opening.check());
    // The key is needed only with a generation; without one it is neither checked nor written.
    if (host.isZero() || (opening.generation && hostKey == PublicKey{}))
        return Error::Malformed;
    ChannelBinding binding;
    ByteWriter writer(binding.storage);
    writer.bytes(asBytes(magic));
    writer.bigEndian(static_cast<std::uint8_t>(opening.generation ? 2 : 1));
    writer.bigEndian(static_cast<std::uint8_t>(opening.kind));
    writer.zeros(2);
    writer.bytes(opening.credential.bytes());
    writer.bytes(opening.session);
    if (opening.generation) {
        writer.bytes(opening.generation->id.bytes());
        writer.bigEndian(opening.generation->serial);
        writer.zeros(4);
    }
    writer.bytes(host.bytes());
    if (opening.generation)
        writer.bytes(hostKey);
    binding.length = static_cast<std::uint8_t>(writer.size());
    return binding;
}

ChannelPrologue channelPrologue(Carrier carrier, const ChannelBinding& binding)
{
    const bool relay = carrier == Carrier::Relay;
    ChannelPrologue prologue;
    ByteWriter writer(prologue.storage);
    // Only a binding with a generation has 104 bytes (56 + 16 + 32), so the length tells the forms
    // apart. With the longest label, 26 bytes, it fills the prologue's 130 exactly.
    if (binding.length == generationBindingLength) {
        writer.bytes(asBytes(relay ? "korvo-relay-generation-v3" : "korvo-direct-generation-v2"));
        writer.bytes(binding.bytes());
    } else {
        writer.bytes(asBytes(relay ? "korvo-relay-core-v2" : "korvo-e2e-v1"));
    }
    prologue.length = static_cast<std::uint8_t>(writer.size());
    return prologue;
}

} // namespace korvo::core
