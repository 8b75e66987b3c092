#pragma once

#include "host/platform/Processes.h"

// The walls around an agent: a view of the computer that holds only what it may reach, made by bubblewrap.
namespace korvo::host {

// Whether a process is bubblewrap's own. Who stops or interrupts an agent must spare it, as it would take the agent with
// it.
bool isWallProgram(const ProcessSnapshot& process);

} // namespace korvo::host
