#pragma once

#include "base/Result.h"
#include "core/SessionTarget.h"

#include <chrono>
#include <span>
#include <string>
#include <vector>

// How a daemon tells a guardian what to guard: its command line and its descriptors.
namespace korvo::host {

struct GuardianCommand {
    core::IncarnationId incarnation;
    std::uint64_t epoch = 0;
    bool isTerminal = false;
    bool keepsErrors = false; // the reading end of standard error
    bool scope = false;       // the service manager gives it a control group of its own
    bool opensProgram = false; // only the open file may run
    int confinement = 0;
    bool confinementOption = false; // the project can only be read
    std::chrono::seconds adoption{30}; // how long it waits for another daemon
    std::string stateDirectory;
    std::string folder;
    std::string program;
    std::string home;
    std::string userHome;
    std::vector<std::string> arguments; // of the program, its name first
};

inline constexpr std::size_t mostAgentArguments = 93;

// The whole command line, the host's name first. `ArgumentLimit`.
Result<std::vector<std::string>> guardianCommandLine(const GuardianCommand& command);
Result<GuardianCommand> readGuardianCommandLine(std::span<const std::string> line); // `InvalidArgument`

// KORVO_GUARDIAN_ADOPTION_SECONDS: 1 to 300, or nothing for 30. `InvalidArgument`.
Result<std::chrono::seconds> adoptionWindow(const char* setting);

// /dev/null where there is nothing to give.
enum class GuardianPlace : int {
    status = 3,     // gets the errno when the agent can't be started
    stateDirectory,
    processes,
    keys,           // the key first, and then the daemon that started it speaks here
    hostEnd,        // of the agent's connection, for later daemons
    agentEnd,
    gate,
    errors,
    errorsReading,
    credentialLock,
    executable,
    project,        // behind the walls, where no folder may get, the socket to the guardian
    count,
};
constexpr int operator+(GuardianPlace place) { return static_cast<int>(place); }

// The daemon lets a start go on, or is gone and thereby stops it, in these steps.
enum class GateByte : char {
    start = 'S',   // daemon to guardian: what the agent is started for is stored
    ready = 'R',   // guardian to daemon: it can be found by later daemons
    checked = 'V', // guardian to agent
    walled = 'W',  // agent to guardian, from behind its walls
    run = 'A',     // daemon to agent
};

} // namespace korvo::host
