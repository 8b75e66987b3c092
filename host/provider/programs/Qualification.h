#pragma once

#include "host/provider/programs/ProgramFile.h"
#include "host/provider/programs/ProgramVersion.h"

namespace korvo {
class RandomSource;
class Store;
}

// Whether a program may run sessions. The verdict belongs to the file, not to its path, and to the launch declaration
// by which it was judged: replace either, and the program is judged anew.
namespace korvo::host {

struct ExecutableVerdict {
    std::string executable;
    std::string identity;
    std::string version; // empty when the program told none
    std::string reviewed;
    std::optional<Qualification> state; // or else there is a refusal
    std::optional<VersionRefusal> refusal;
};

constexpr auto members(Record<ExecutableVerdict>)
{
    return record(required("executable", &ExecutableVerdict::executable),
                  required("identity", &ExecutableVerdict::identity), required("version", &ExecutableVerdict::version),
                  required("reviewed", &ExecutableVerdict::reviewed), optional("state", &ExecutableVerdict::state),
                  optional("refusal", &ExecutableVerdict::refusal));
}

// For a worker: runs the program behind walls, with a private home below the state folder that is gone afterwards. A
// program that may not run gets a refusal; one that couldn't be judged, because it was too slow or didn't start, is an
// error and can be tried again. `SessionConfinementUnavailable` when this computer lets no walls be built.
Result<ExecutableVerdict> qualifyExecutable(ProviderKind kind, const std::string& path, const std::string& stateFolder,
                                            RandomSource& random);

// Names the launch declaration of Claude Code or Codex that holds now.
std::string qualificationContract(ProviderKind kind);

// Nothing for a program that was never judged, or was another file or judged by another declaration then. Only Claude
// Code and Codex have stored verdicts; others aren't stored.
Result<std::optional<ExecutableVerdict>> readQualification(Store& store, ProviderKind kind, const ProgramFile& program);
Outcome storeQualification(Store& store, ProviderKind kind, const ExecutableVerdict& verdict,
                           std::int64_t unixMilliseconds);

} // namespace korvo::host
