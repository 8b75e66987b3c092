/*
 * Gives other code the ACP protocol through its general interface.
 */
#pragma once

#include "host/provider/AgentProtocol.h"

namespace korvo::host::acp {

extern const AgentProtocol& protocol;

} // namespace korvo::host::acp
