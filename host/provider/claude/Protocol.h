/*
 * Gives the rest of the host its Claude Code `AgentProtocol`.
 */
#pragma once

#include "host/provider/AgentProtocol.h"

namespace korvo::host::claude {

extern const AgentProtocol& protocol;

} // namespace korvo::host::claude
