#pragma once

#include "base/Curve25519.h"
#include "core/TrustGeneration.h"
#include "core/channel/ChannelFrame.h"

#include <optional>

// What a client says in the clear when it opens a channel, and how the handshake is bound to it: both handshake
// messages carry the binding, and with a trust generation the prologue does too.
namespace korvo::core {

enum class CredentialKind : std::uint8_t {
    Device = 0,       // known by its static key
    Invitation = 1,   // brings a pre-shared key
    PreviewGrant = 2, // held by a browser
};

using CredentialId = Identifier<struct CredentialTag, 16>;

// The opening record of a channel: 32 bytes, or 56 with a trust generation.
struct ChannelOpening {
    static constexpr std::size_t plainLength = 32;
    static constexpr std::size_t generationLength = 56;

    CredentialKind kind = CredentialKind::Device;
    CredentialId credential; // zero exactly for a device
    ChannelSessionId session{};
    std::optional<TrustGenerationRef> generation;

    std::size_t length() const { return generation ? generationLength : plainLength; }

    // `Malformed` unless the bytes begin with a sound record. What follows it is not looked at.
    static Result<ChannelOpening> decode(Bytes beginning);
    Outcome check() const;
};

// A few bytes whose number is known only at run time.
template <std::size_t capacity>
struct ShortBytes {
    std::array<Byte, capacity> storage{};
    std::uint8_t length = 0;

    Bytes bytes() const { return Bytes(storage).first(length); }
};

// The opening record, the host's identifier and, with a generation, the host's public key: 48 or 104 bytes.
using ChannelBinding = ShortBytes<104>;

// `Malformed` when the opening is unsound or the identifier, or a key that is needed, is all zero.
Result<ChannelBinding> channelBinding(const ChannelOpening& opening, const HostId& host, const PublicKey& hostKey);

enum class Carrier : std::uint8_t { Direct, Relay };

using ChannelPrologue = ShortBytes<130>;
ChannelPrologue channelPrologue(Carrier carrier, const ChannelBinding& binding);

} // namespace korvo::core
