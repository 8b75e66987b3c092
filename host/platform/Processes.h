#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <sys/types.h>
#include <vector>

// The system's processes, whoever started them.
namespace korvo::host {

// Ids are used again. With the time of its start, in microseconds since the computer started, an id means one process.
struct ProcessIdentity {
    pid_t id = 0;
    std::uint64_t started = 0;
    friend bool operator==(const ProcessIdentity&, const ProcessIdentity&) = default;
};

struct ProcessSnapshot {
    ProcessIdentity identity;
    pid_t parent = 0;
    pid_t session = 0;
    char state = 0; // as in /proc: "R", "S", "T" …

    bool isStopped() const { return state == 'T' || state == 't'; }
    bool hasEnded() const { return state == 'Z' || state == 'X'; } // and nobody has taken its status yet
};

std::optional<ProcessSnapshot> korvo_host_process_snapshot(pid_t id); // nothing when it has ended
std::optional<pid_t> korvo_host_session_id(pid_t id);
std::string korvo_host_process_name(pid_t id); // at most 15 bytes, or empty

// Everything that a process has started, and what that started in turn. Costs as much as there is to find, however many
// processes the computer runs. What forks meanwhile can be missed: stop it and look again.
std::vector<ProcessSnapshot> processesBelow(pid_t ancestor);

// These look at every process of the computer.
std::vector<ProcessSnapshot> allProcesses();
std::vector<ProcessSnapshot> processesInSession(pid_t session);

enum class Signalled { done, gone, refused };
Signalled signalProcess(const ProcessIdentity& process, int signal); // never another one that has got its id

} // namespace korvo::host
