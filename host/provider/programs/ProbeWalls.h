#pragma once

#include "host/provider/programs/ProgramRun.h"

namespace korvo::host {

// A program that nobody knows yet runs behind walls. It sees its own file, the system's folders and a private home, and
// nothing else of this computer: no network, no process, no socket or file of the host or of the person.
class WalledProgram {
public:
    // `home` is an empty folder of the state directory, named "qualify-…", that it may fill.
    WalledProgram(std::string program, std::string home);

    // To be run with these arguments, as long as this object lives.
    ProgramRun run(std::vector<std::string> arguments) const;

    const std::string& home() const { return scope_.folder; }

private:
    std::string program_;
    HomeScope scope_;
};

} // namespace korvo::host
