#pragma once

#include "database/Durability.h"

#include <string_view>

// What the host itself says to an agent.
namespace korvo::host {

struct LiveServices;
struct LiveSession;

// A line with its end, to leave once that commit is on disk.
void addOwnLine(LiveSession& session, std::string_view line, Durability::Generation after);

// Writes what the agent takes now of the host's own lines, and of the refusals that wait for it in the store. An agent
// that takes nothing more has closed its input.
Outcome writeOwnLines(LiveServices& services, LiveSession& session);

} // namespace korvo::host
