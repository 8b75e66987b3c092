#include "host/provider/programs/ProbeWalls.h"

#include <algorithm>

namespace korvo::host {

WalledProgram::WalledProgram(std::string program, std::string home)
    : program_(std::move(program)), scope_{.variable = "HOME", .folder = std::move(home)}
{
}

ProgramRun WalledProgram::run(std::vector<std::string> arguments) const
{
    // The host's own program becomes the walls, and then the program behind them: this very one, as an update may be
    // replacing its file just now, and what fails then would be held against the agent.
    ProgramRun run{.program = "/proc/self/exe",
                   .arguments = {"confined-provider-probe", scope_.folder, program_},
                   .folder = scope_.folder,
                   .account = &scope_,
                   .privateHome = true};
    std::ranges::move(arguments, std::back_inserter(run.arguments));
    return run;
}

} // namespace korvo::host
