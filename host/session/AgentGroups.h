#pragma once

#include "base/Result.h"

#include <string>

namespace korvo {
class Store;
}

// The control groups in which agents have run. What an agent has left behind is still in one of them, and must not pass
// for the owner with a later daemon either, wherever that was started. `start` is the computer's start, see
// `korvo_host_computer_start`: after the next one the same name can be that of the person's own login.
namespace korvo::host {

class SessionProcesses;

Outcome keepAgentGroup(Store& store, std::string_view start, std::string_view group);

// For a new daemon, before it hears anyone. Forgets the groups of earlier starts.
Outcome recallAgentGroups(Store& store, std::string_view start, SessionProcesses& processes);

} // namespace korvo::host
