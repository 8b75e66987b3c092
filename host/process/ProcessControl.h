#pragma once

#include "base/FileDescriptor.h"

#include <optional>
#include <sys/types.h>

// Running agents: their terminals, and how they are interrupted, ended and waited for. `process` is what starting one
// gave back, the id of its keeper or guardian. Failures are `SessionFailed`.
namespace korvo::host {

// Writes once, what can be taken now; 0 when nothing can. `SessionFailed` when nobody is left to read it.
struct TerminalWritten {
    std::size_t bytes;
    bool detached; // nobody is left now
};
Result<TerminalWritten> korvo_host_pty_write(int terminal, Bytes input);

// Whether a program has the terminal open. A guardian must not keep its other end, or this is always true.
bool isTerminalAttached(int terminal);

Result<std::size_t> korvo_host_input_limit(int terminal); // in line mode a terminal takes shorter pieces
Outcome korvo_host_resize(int terminal, std::uint16_t columns, std::uint16_t rows);

Outcome korvo_host_interrupt(int terminal);
Outcome korvo_host_stop(pid_t process);   // SIGTERM to all that the agent runs
Outcome korvo_host_hangup(pid_t process); // SIGHUP
Outcome korvo_host_kill(pid_t process);   // ends everything, whether it likes to or not

// Empty while it runs, or while anything of its session does. The status is the program's, or 128 and the signal that
// ended it; -1 when nobody knows. `ProviderExited` for a process that isn't there to be waited for.
Result<std::optional<int>> korvo_host_reap(pid_t process);

// Closes the connection, ends the program and waits until it is gone: for workers, never for the event loop.
Outcome korvo_host_terminate(pid_t process, FileDescriptor connection);

// Agents with a guardian are reached through it.
enum class GuardianAction { interrupt = 1, stop = 2, kill = 3, hangup = 4, discard = 5 };

class GuardianHandles {
public:
    virtual ~GuardianHandles() = default;
    virtual bool manages(pid_t guardian) = 0;
    virtual pid_t guardianOf(int terminal) = 0; // or 0
    virtual Outcome send(pid_t guardian, GuardianAction action) = 0;
    virtual Result<std::optional<int>> reap(pid_t guardian) = 0;
};
void korvo_host_control_guardians_with(GuardianHandles* handles); // nullptr: there are none

// Kills the agent without waiting for it; reap it later.
Outcome korvo_host_guardian_abandon(pid_t guardian);

} // namespace korvo::host
