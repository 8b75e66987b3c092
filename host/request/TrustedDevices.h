#pragma once

#include "core/protocol/SessionMembers.h"
#include "host/request/RemoteDevice.h"

namespace korvo {
class Store;
}

namespace korvo::host {

using namespace protocol;


enum class DeviceState : std::uint8_t { NotFound, Pending, Approved, Revoked };

constexpr auto names(Enumeration<DeviceState>)
{
    return enumeration<DeviceState>({{"not_found", DeviceState::NotFound},
                                     {"pending", DeviceState::Pending},
                                     {"approved", DeviceState::Approved},
                                     {"revoked", DeviceState::Revoked}});
}

// One of the owner's devices: what it may do, and what the host has learned about it since.
struct TrustedDevice {
    std::string name;
    DeviceState state = DeviceState::NotFound;
    std::optional<SessionPermission> permission = {};
    std::optional<SessionPermission> ceiling = {}; // the most that it can be given
    std::string enrollmentCommand = {};
    std::int64_t createdAt = 0; // in seconds, as is the next
    std::optional<std::int64_t> lastSeen = {};
    std::string kind = "other";

    bool mayControl() const
    {
        return state == DeviceState::Approved && permission == SessionPermission::Control;
    }
};

// `InvalidEncoding` unless the key is 64 hexadecimal digits. A device that isn't known is no error.
Result<TrustedDevice> readTrustedDevice(Store& store, const std::optional<core::TrustGenerationRef>& generation,
                                        std::string_view key);

// Whether the owner has another device at all, on which they could say what they want.
Result<bool> hasApprovedDevice(Store& store);

Outcome recordDeviceSeen(Store& store, const RemoteDevice& device, std::int64_t seconds);

} // namespace korvo::host
