/*
 * Hands out the OpenCode protocol under its base type alone.
 */
#pragma once

#include "host/provider/AgentProtocol.h"

namespace korvo::host::opencode {

extern const AgentProtocol& protocol;

} // namespace korvo::host::opencode
