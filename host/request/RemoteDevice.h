#pragma once

#include "core/TrustGeneration.h"

#include <array>
#include <optional>
#include <string>

namespace korvo::host {

// The device at the far end of an encrypted channel, as the channel's handshake tells it. What the device may do stands
// in the store.
struct RemoteDevice {
    // With what it opened the channel.
    enum class Credential : std::uint8_t { device, invitation, previewGrant };

    Credential credential = Credential::device;
    bool isAuthenticated = false; // it has proved that the key is its own
    std::array<Byte, 32> key{};
    std::optional<core::TrustGenerationRef> generation; // none for devices from before there were any
};

// As the store writes it: the generation's id and serial in hexadecimal.
std::string generationText(const core::TrustGenerationRef& generation);

// How the store names a device wherever it keeps something for it.
std::string principalOf(const std::optional<core::TrustGenerationRef>& generation, std::string_view key);
std::string principalOf(const RemoteDevice& device);

} // namespace korvo::host
