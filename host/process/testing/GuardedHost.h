#pragma once

#include "base/FileDescriptor.h"
#include "host/process/Spawn.h"
#include "host/process/guardian/GuardianHandles.h"

namespace korvo::testing {

// As much of a daemon as guardians need, one at a time in a process. They can be started from a test program only if
// that calls `actAsToldBy`.
class GuardedHost {
public:
    explicit GuardedHost(const std::string& stateDirectory); // throws while another daemon is at work
    ~GuardedHost();
    GuardedHost(const GuardedHost&) = delete;
    GuardedHost& operator=(const GuardedHost&) = delete;

    // Under a guardian; it doesn't run before `release`.
    Result<host::Spawned> start(const core::IncarnationId& run, host::Connection connection,
                                const std::vector<std::string>& command, int executable = -1,
                                std::optional<std::size_t> errorPlace = {});

private:
    FileDescriptor directory_;
};

host::GuardianKey keyOf(const core::IncarnationId& run);
host::GateState release(pid_t guardian); // returns when the agent may run, or never will

// A host in a process of its own, to be killed: the command of a program that starts an agent and says "guardian ID"
// when it has come so far. `stage` is "new", "asked" (to get ready), "ready" (it waits for the last word) or "running".
// With `projectVariable` in its environment the agent is walled in there, as the session with its run's id.
inline constexpr const char* projectVariable = "KORVO_TEST_PROJECT";
std::vector<std::string> hostCommand(const std::string& stateDirectory, const core::IncarnationId& run,
                                     std::string_view stage, host::Connection connection,
                                     const std::vector<std::string>& agent);

// For a constructor of the test program, which is run again as a guardian, as such a host, as the practice agent, or to
// try from inside an agent to be the host ("claim-authority DIRECTORY").
void actAsToldBy(int count, char** values);

} // namespace korvo::testing
