#pragma once

#include "base/FileDescriptor.h"

// Where the daemon and the guardians of its agents meet: the folder "processes" of the state directory, in which each
// guardian keeps its files, and the lock file "host.processes".
namespace korvo::host {

// What the daemon holds while it serves, once in a process. The main thread opens it before serving and closes it after.
struct ProcessRegistry {
    FileDescriptor lock;           // "host.processes", shared
    FileDescriptor stateDirectory;
    FileDescriptor processes;
    std::string statePath;         // as given; guardians find the directory by it
    FileDescriptor authority;      // "host.authority", once it is taken
};

// `InvalidState` when it has begun already, `Busy` when another daemon or an offline command is at work.
Outcome korvo_host_processes_begin(int stateDirectory, std::string statePath);
ProcessRegistry* korvo_host_processes_registry(); // nullptr before `begin` and after `end`
int korvo_host_processes_descriptor();            // of "host.processes", or -1
void korvo_host_processes_end();

// For offline commands, which must not run beside a living guardian: takes "host.processes" alone, or is `Busy`.
Result<FileDescriptor> korvo_host_processes_lock(int stateDirectory);

// Whether any guardian lives. `Busy` when that can't be told because another process is making the folder.
Result<bool> korvo_host_guardian_lives(int stateDirectory);

// Counts the living guardians in the folder "processes". Until a stricter count is set, a guardian is a file with the
// ending ".lease" that somebody has locked.
using GuardianCount = Result<std::size_t> (*)(int processes);
void korvo_host_count_guardians_with(GuardianCount count);

} // namespace korvo::host
