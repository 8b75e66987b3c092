#pragma once

#include "host/provider/programs/GrokProgram.h"
#include "host/provider/programs/Installation.h"
#include "host/state/DaemonOptions.h"

#include <array>

// Finding the agent programs of this computer. Nothing here starts one.
namespace korvo::host {

// The programs that the person chose with `--provider-executable claude=/absolute/path`. No other takes their place.
class ExecutablePins {
public:
    // `InvalidProviderExecutable` unless each provider is named once, with the real path of a program that may be run.
    static Result<ExecutablePins> of(std::span<const ProviderPin> pins);
    Outcome set(const ProviderPin& pin);

    const std::string* find(std::string_view name) const; // nullptr for those that weren't chosen

private:
    std::array<std::string, 3> paths_;
};

struct ExecutableCandidate {
    std::string path; // real for Claude Code, Codex and OpenCode
    std::optional<Error> error = {}; // `ProviderExecutablePinRequired` or `ProviderNativeExecutableRequired`
    std::string otherPath = {};      // a second, different program of this name
    bool unrecognizedLauncher = false;
};

// Looks for the program of this name. `HostPathLimit` when PATH has more than 4,096 bytes or 128 folders.
Result<std::optional<ExecutableCandidate>> findProviderExecutable(std::string_view name, const ExecutablePins& pins,
                                                                  const ProgramPlaces& places);

// Finds an installation's program, and says in it what came of that.
Result<std::optional<ExecutableCandidate>> resolveInstallation(Installation& installation, const ExecutablePins& pins,
                                                               const ProgramPlaces& places);

// All that the host offers, with what is found of it. One odd installation is told in its own entry.
Result<std::vector<Installation>> findInstallations(const ExecutablePins& pins, const ProgramPlaces& places);

} // namespace korvo::host
