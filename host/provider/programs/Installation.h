#pragma once

#include "base/Record.h"
#include "host/provider/acp/Capabilities.h"
#include "host/provider/programs/PermissionModes.h"
#include "host/provider/programs/ProgramVersion.h"

#include <string>
#include <vector>

namespace korvo::host {

enum class InstallationState : std::uint8_t { Missing, Found, Incompatible, NeedsSignIn, Ready, SetupRequired };

constexpr auto names(Enumeration<InstallationState>)
{
    return enumeration<InstallationState>({{"missing", InstallationState::Missing},
                                           {"found", InstallationState::Found},
                                           {"incompatible", InstallationState::Incompatible},
                                           {"needs_sign_in", InstallationState::NeedsSignIn},
                                           {"ready", InstallationState::Ready},
                                           {"setup_required", InstallationState::SetupRequired}});
}

// An agent program that the host offers, and what is known of it on this computer. The catalogue fills in what holds
// everywhere, the search where the program lies, and the check the rest.
struct Installation {
    std::string_view id; // "claude", or what an ACP agent is called
    ProviderKind kind = ProviderKind::Acp;
    std::string_view executableName;
    std::span<const std::string_view> arguments;
    std::optional<std::string> executable;
    std::optional<std::string> version;
    std::optional<std::string_view> expectedVersion;
    std::optional<Qualification> qualification;
    std::optional<VersionRefusal> refusal;
    std::optional<acp::Capabilities> acpCapabilities;
    std::span<const PermissionMode> permissionModes;
    std::optional<std::string_view> defaultPermission;
    InstallationState state = InstallationState::Missing;
    bool startBlocked = false;
    std::string action; // what the person can do next
};

constexpr auto members(Record<Installation>)
{
    return record(
        required("id", &Installation::id), required("provider", &Installation::kind),
        required("executable_name", &Installation::executableName), required("arguments", &Installation::arguments),
        optional("executable", &Installation::executable), optional("version", &Installation::version),
        optional("expected_version", &Installation::expectedVersion),
        optional("qualification", &Installation::qualification), optional("refusal", &Installation::refusal),
        optional("acp_capabilities", &Installation::acpCapabilities),
        required("permission_modes", &Installation::permissionModes),
        optional("default_permission", &Installation::defaultPermission), required("state", &Installation::state),
        required("start_blocked", &Installation::startBlocked), required("action", &Installation::action));
}

// Every program that the host offers, none of them looked for yet.
std::vector<Installation> buildProviderCatalogue();

} // namespace korvo::host
