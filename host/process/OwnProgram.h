#pragma once

#include "base/Result.h"

#include <span>
#include <string>
#include <sys/types.h>
#include <vector>

namespace korvo::host {

// Starts this very program once more, even if another version lies in its place by now, as the leader of a session. It
// has nothing of the caller's memory and only these descriptors: each under its place in the list, /dev/null for -1.
// `SystemResources`.
Result<pid_t> startOwnProgram(const std::vector<std::string>& arguments, const std::vector<std::string>& environment,
                              std::span<const int> descriptors);

// Becomes another program. With an open file (not -1) exactly that one is run, and only while `program` still names it:
// else errno is ESTALE. Returns only on failure.
void execute(const char* program, int executable, char** arguments);
bool stillNames(const char* path, int file);

// Makes this process the one that Ctrl-C means in the terminal on its standard input.
bool controlTerminal();

std::vector<char*> pointersTo(const std::vector<std::string>& texts); // with a nullptr at the end

} // namespace korvo::host
