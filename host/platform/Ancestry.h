#pragma once

#include "host/platform/Processes.h"

namespace korvo::host {

// Goes up from a process through those that started it. Processes end and their ids are used again meanwhile: a step
// counts only if the lower one still was its parent's child after the parent was looked at.
class Ancestry {
public:
    // No process has more ancestors than anyone follows.
    static constexpr int longest = 128;

    explicit Ancestry(const ProcessSnapshot& from) : process_(from) {}

    const ProcessSnapshot& process() const { return process_; }

    // False when the parent can't be told; the process stays where it is.
    bool up();

private:
    ProcessSnapshot process_;
};

// A service manager, the system's or a user's, takes in the orphans of all that runs below it. Its children have
// nothing in common, and which process belongs to whom can't be told from it upwards.
bool isServiceManager(const ProcessSnapshot& process);

// The highest process above this one that still belongs with it; nothing when that is the process itself, or can't be
// told. Processes that one person's terminal or one agent started have the same.
std::optional<ProcessIdentity> topAncestor(const ProcessSnapshot& process);

} // namespace korvo::host
