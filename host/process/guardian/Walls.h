#pragma once

#include "host/platform/Processes.h"
#include "host/process/guardian/ConfinementProfile.h"
#include "host/process/guardian/GuardianCommand.h"

// The walls around an agent: a view of the computer that holds only what it may reach, made by bubblewrap.
namespace korvo::host {

// The command that builds the walls and then runs `program` in `folder` behind them. The system's own files can be seen
// there, as far as programs, names, certificates and time zones need them.
enum class Network : bool { none, shared };
std::vector<std::string> wallCommand(const std::vector<WallRule>& rules, Network network, const std::string& folder,
                                     const std::vector<std::string>& program);

// Tries whether this computer lets walls be built, before sessions are promised any: bubblewrap must be there and user
// namespaces allowed. `SessionConfinementUnavailable`.
Outcome tryWalls();

// For the agent of a guardian, from its command line, its environment and its project's open folder. It runs this very
// program behind the walls, with the words `inside`.
// `SessionConfinementUnavailable` when anything is missing or refused: then the agent doesn't run.
Result<std::vector<std::string>> confineGuardian(const GuardianCommand& command, int project,
                                                 const std::vector<std::string>& inside);

// What a program consists of besides its own file: its interpreter, and the "node_modules" or Python environment that
// it lies in. Without what every program can see anyway.
std::vector<std::string> partsOfProgram(const std::string& program);

// "korvo-host confined-provider-probe HOME PROGRAM …": becomes a program that is only looked at, in a home of its own
// inside the state directory, without network and project. Returns the exit status when it couldn't.
int runConfinedProbe(std::span<const std::string_view> words);

// Services of this computer can also listen under a name that is no file, like a person's display, and no view hides
// those. From now on this process and what it starts reach none, where the kernel can do that (from Linux 6.12 on).
void leaveNamedServices();
bool canLeaveNamedServices();

// Whether a process is bubblewrap's own. Who stops or interrupts an agent must spare it, as it would take the agent with
// it.
bool isWallProgram(const ProcessSnapshot& process);

} // namespace korvo::host
