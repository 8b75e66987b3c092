#pragma once

#include "core/SessionTarget.h"
#include "host/request/RemoteDevice.h"

#include <cstdint>
#include <optional>

namespace korvo::host {

// An agent, as one run of its session.
struct AgentIdentity {
    SessionId session;
    core::IncarnationId incarnation;

    friend bool operator==(const AgentIdentity&, const AgentIdentity&) = default;
};

// What access rules have found out about a connection, or granted it, so far.
struct AccessMemory {
    // Whether the owner's app is at the other end, which takes long to find out, and for which of its keys.
    std::optional<bool> isOwnerApp;
    std::uint32_t judgedForKey = 0;

    std::optional<std::array<Byte, 32>> challenge; // for the owner's app to sign
    std::optional<std::uint32_t> provenKey;        // that it has signed with

    bool agentRefused = false; // it showed a token that wasn't its own, and is heard no more

    // The request that the owner has confirmed and that was let through: it may come again as long as it is held up.
    std::optional<std::array<Byte, 32>> confirmed;

    bool wasSeen = false; // a device's visit is noted down once

    bool needsNegotiation = false; // its last hello found no version in common
};

// What the host knows of whoever sent a request, by the connection that it came on. Access rules read this and nothing
// else.
struct Requester {
    enum class Road : std::uint8_t {
        local, // the host's main socket
        agent, // the socket for agents
        remote // an encrypted channel from another computer
    };
    Road road = Road::local;

    // Names the connection for as long as the host runs; no other ever gets the same.
    std::uint64_t connection = 0;

    // The process at the other end of a local socket; 0 when it couldn't be told.
    std::int32_t process = 0;
    std::uint64_t processStart = 0;

    // The agent that it runs for, found among its ancestors.
    std::optional<AgentIdentity> agent;

    // May come from an agent that has hidden its origin; `originDetached` when it was known by its control group alone.
    bool limited = false;
    bool originDetached = false;

    std::optional<RemoteDevice> device; // only on a remote road

    mutable AccessMemory memory;
};

} // namespace korvo::host
