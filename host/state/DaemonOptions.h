#pragma once

#include "host/store/StoreKeyCreation.h"

#include <optional>
#include <string>
#include <vector>

// What the person who starts the daemon can choose. Each value is what it is without its option; none changes while the
// daemon runs.
namespace korvo::host {

enum class RelayRegistration : std::uint8_t { v1, v2 };

constexpr auto names(Enumeration<RelayRegistration>)
{
    return enumeration<RelayRegistration>({{"v1", RelayRegistration::v1}, {"v2", RelayRegistration::v2}});
}

enum class RelayMailboxAccess : std::uint8_t { transition, keys };

constexpr auto names(Enumeration<RelayMailboxAccess>)
{
    return enumeration<RelayMailboxAccess>(
        {{"transition", RelayMailboxAccess::transition}, {"keys", RelayMailboxAccess::keys}});
}

// When the owner has to prove that it is really them.
enum class OwnerProof : std::uint8_t { session, required };

constexpr auto names(Enumeration<OwnerProof>)
{
    return enumeration<OwnerProof>({{"session", OwnerProof::session}, {"required", OwnerProof::required}});
}

// What kind of sandbox the host itself was put into, as its launcher says.
enum class HomeKind : std::uint8_t { container, appleVm };

constexpr auto names(Enumeration<HomeKind>)
{
    return enumeration<HomeKind>({{"container", HomeKind::container}, {"apple_vm", HomeKind::appleVm}});
}

// What agents are kept away from: nothing, the host's state, or everything but their project.
enum class SessionConfinement : std::uint8_t { none, state, project };

constexpr auto names(Enumeration<SessionConfinement>)
{
    return enumeration<SessionConfinement>({{"none", SessionConfinement::none},
                                            {"state", SessionConfinement::state},
                                            {"project", SessionConfinement::project}});
}

// Paired devices may connect straight to this address.
struct DirectListener {
    std::string address;
    std::uint16_t port = 0; // 0: any that is free
};

// The program to use for a provider, whatever else is installed.
struct ProviderPin {
    std::string provider; // "claude", "codex" or "opencode"
    std::string executable;
};

// How much the history of messages between agents may take.
struct AgentMessageLimits {
    std::int64_t bytesPerAuthor = 1'048'576;
    std::int64_t bytes = 67'108'864;
    std::int64_t tombstonesPerAuthor = 4'096;
};

struct DaemonOptions {
    std::string stateDirectory; // as given
    StoreKeyRequest storeKey = StoreKeyRequest::File;

    std::optional<DirectListener> listener;
    bool advertise = false; // the listener, on the local network
    bool browse = false;
    bool directPeers = false;
    std::optional<std::string> relay; // a URL, as is the next
    std::optional<std::string> pushUrl;
    RelayRegistration relayRegistration = RelayRegistration::v2;
    RelayMailboxAccess relayMailboxAccess = RelayMailboxAccess::transition;
    OwnerProof ownerProof = OwnerProof::session;
    std::optional<std::string> contactSetup; // a file

    SessionConfinement sessionConfinement = SessionConfinement::none;
    std::optional<HomeKind> homeKind;
    bool agentTools = false; // offer sessions the agent commands as MCP tools
    std::vector<ProviderPin> providerPins;
    std::uint16_t vetoWindowSeconds = 0; // for delayed approvals; 0: there are none
    AgentMessageLimits agentMessages;
    std::optional<std::uint16_t> gatewayPort; // for agents of other makers, on this computer only

    std::optional<std::int32_t> exitWithParent; // the process whose end also ends the daemon
};

} // namespace korvo::host
