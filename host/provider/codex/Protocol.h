/*
 * Makes Codex's implementation of `AgentProtocol` reachable as one constant reference.
 */
#pragma once

#include "host/provider/AgentProtocol.h"

namespace korvo::host::codex {

extern const AgentProtocol& protocol;

} // namespace korvo::host::codex
