#pragma once

#include "base/FileDescriptor.h"
#include "base/Secret.h"

#include <span>
#include <string>
#include <vector>

// No program that the host starts is left alone. Each has a keeper, this very program run again, which holds none of
// the host's secrets. It leads the program's session and ends everything in it as soon as the program ends, the host
// ends, or the keeper is told to by SIGTERM. Then it ends itself, with the program's status or 128 and the signal that
// ended it; with 137 when it was told to, and 126 when the host is gone.
namespace korvo::host {

struct KeptProgram {
    std::string program;
    std::vector<std::string> arguments; // the program's name first
    std::vector<std::string> environment;
    std::string folder;     // to start in, or
    int folderDescriptor = -1;
    int input = -1;         // standard input, output and error; /dev/null where there is none
    int output = -1;
    int errors = -1;
    bool terminal = false;  // standard input is one, for the program to control
    int status = -1;        // gets the errno (32 bits) when the program can't be started, and is closed when it runs
    bool endsAlike = false; // the keeper of a program that a signal ended is ended by that signal too
    int credentialLock = -1; // held until the keeper ends
    // When given, this file is run, and only if `program` still names it: else the errno is ESTALE.
    int executable = -1;
};

// The keeper's id. It is a child of the calling process, to be waited for. `SystemResources`.
Result<pid_t> startKept(const KeptProgram& program);

} // namespace korvo::host
