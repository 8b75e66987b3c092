#pragma once

#include "host/provider/acp/Capabilities.h"
#include "host/provider/acp/Configuration.h"

// What an ACP agent last said of itself in one run of a session. It is stored, so that the next daemon knows it too.
namespace korvo::host::acp {

using protocol::acp::AgentState; // the host has one of its own

// Its key in the store's `meta` table.
inline std::string agentStateKey(std::string_view session, std::string_view incarnation)
{
    return fmt::format("acp-state/v1/{}/{}", session, incarnation);
}

} // namespace korvo::host::acp
